// The eyes of somebody who sees a PC from afar. Each line on the standard input is an order:
//
//     decode 1234           an access unit of so many bytes follows
//     see 10 20 300 400     prints the picture's width and height, then red, green and blue at each point
//     save FILE
//
// Before the first picture there is one of no size.

#include <iostream>
#include <sstream>
#include <string>

#include "tests/remote/runner/desktop/VideoDecoder.h"

int main() {
    VideoDecoder decoder;
    QImage picture;
    for (std::string line, order, file; std::getline(std::cin, line);) {
        std::istringstream words(line);
        words >> order;
        if (order == "decode") {
            size_t size = 0;
            words >> size;
            std::string unit(size, '\0');
            std::cin.read(unit.data(), static_cast<std::streamsize>(size));
            const QImage decoded = decoder.Decode(unit);
            if (!decoded.isNull()) picture = decoded;
        } else if (order == "see") {
            std::cout << picture.width() << " " << picture.height();
            for (int x = 0, y = 0; words >> x >> y;) {
                const QColor colour = picture.pixelColor(x, y);
                std::cout << " " << colour.red() << " " << colour.green() << " " << colour.blue();
            }
            std::cout << std::endl;
        } else if (order == "save" && words >> file) {
            picture.save(QString::fromStdString(file));
            std::cout << file << std::endl;
        }
    }
}
