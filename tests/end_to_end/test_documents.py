import json
import random
import time

from fixture import EndToEndTest


class Documents(EndToEndTest):
    """They lie in the company's own document store."""

    def test_a_document_comes_back_whole_though_the_user_signs_out_on_the_way(self):
        page = self.sign_in_and_catch_up(self.start_messenger())
        file = self.folder / "계약서.pdf"
        file.write_bytes(random.randbytes(300_000))
        upload = {"channelName": "기획팀", "fileName": file.name, "nativeTempId": str(file)}

        def answer_after_signing_out(action, request):
            self.organisation.documents.pause = 1
            page.run(f"WindowsBridge.postMessage({json.dumps(json.dumps(request | {'action': action}))})")
            time.sleep(0.5)
            page.ask("logout")
            self.organisation.documents.pause = 0
            page.answer("login", userId="hana", password="trial")
            return ask(action, request)

        # Without an id the answers have names of their own.
        def ask(action, request):
            return page.answer(action, _callbackId=action, **request)

        document = answer_after_signing_out("uploadDocStore", upload)
        self.assertEqual(document["localPath"], str(file))
        copy = answer_after_signing_out("downloadDocStore", document)
        self.assertEqual(copy["path"], str(self.installation.home / "Documents/MorvaneTalk 받은 파일/계약서.pdf"))
        with open(copy["path"], "rb") as received:
            self.assertEqual(received.read(), file.read_bytes())

        self.assertTrue(ask("deleteChatDocStore", {"additional": document})["success"])
        self.assertEqual(ask("downloadDocStore", document)["errorMessage"], "문서가 없습니다.")
