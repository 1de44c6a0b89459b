#include "platform/SpareMemory.h"

#include <link.h>
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <QtGui/qtguiglobal.h>

// Qt's own, in no public header. By itself it keeps all fonts for good while it takes them for small.
class Q_GUI_EXPORT QFontCache {
public:
    static QFontCache* instance();
    void clear();
};

namespace {

// Whether it was changed when it was loaded, and so isn't as in its file any more.
bool IsCodeChanged(const dl_phdr_info& library) {
    for (int i = 0; i < library.dlpi_phnum; ++i) {
        if (library.dlpi_phdr[i].p_type != PT_DYNAMIC) continue;
        auto* entry = reinterpret_cast<const ElfW(Dyn)*>(library.dlpi_addr + library.dlpi_phdr[i].p_vaddr);
        for (; entry->d_tag != DT_NULL; ++entry) {
            if (entry->d_tag == DT_TEXTREL) return true;
        }
    }
    return false;
}

// The system would hold on to it for longer than to other files that nobody reads.
int ReleaseCode(dl_phdr_info* library, size_t, void*) {
    if (IsCodeChanged(*library)) return 0;
    for (int i = 0; i < library->dlpi_phnum; ++i) {
        const auto& segment = library->dlpi_phdr[i];
        if (segment.p_type != PT_LOAD || segment.p_flags != (PF_R | PF_X)) continue;
        const uintptr_t begin = library->dlpi_addr + segment.p_vaddr;
        const uintptr_t offset = begin % getpagesize();
        madvise(reinterpret_cast<void*>(begin - offset), offset + segment.p_memsz, MADV_DONTNEED);
    }
    return 0;
}

}  // namespace

void ReleaseSpareMemory() {
    QFontCache::instance()->clear();
    malloc_trim(0);
    dl_iterate_phdr(ReleaseCode, nullptr);
}
