"""The program with its window, and a server for news and updates."""

import contextlib
import http.server
import pathlib
import queue
import re
import tempfile
import threading
import unittest

from camera_road import PATIENCE, ROOT, Program, run_tests
from desktop import Desktop

VERSION = re.search(r'"(.*)"', (ROOT / "workstation/base/program_version.h").read_text())[1] + "000"


class News(unittest.TestCase):
    def test_asks_its_server_and_ends_while_that_is_silent(self):
        requests, released = queue.Queue(), threading.Event()

        class Handler(http.server.BaseHTTPRequestHandler):
            def do_GET(self):
                requests.put((self.path, self.headers["User-Agent"]))
                if "/news/" in self.path:
                    self.send_response(200)
                    # Or a client that is held up takes the end of the connection for a lost request and repeats it.
                    self.send_header("Content-Length", "0")
                    self.end_headers()
                else:
                    released.wait()

            def log_message(self, *_):
                pass

        with contextlib.ExitStack() as cleanup:
            server = cleanup.enter_context(http.server.ThreadingHTTPServer(("127.0.0.1", 0), Handler))
            threading.Thread(target=server.serve_forever).start()
            cleanup.callback(server.shutdown)
            cleanup.callback(released.set)
            home = pathlib.Path(cleanup.enter_context(tempfile.TemporaryDirectory()))
            settings = home / ".config/kinetra/kinetra.ini"
            settings.parent.mkdir(parents=True)
            settings.write_text(f"[Settings]\nUpdateServer=http://127.0.0.1:{server.server_port}\n")
            desktop = cleanup.enter_context(contextlib.closing(Desktop()))
            program = Program(home, "kinetra", env=desktop.environment)
            cleanup.callback(program.end)

            self.assertEqual(requests.get(timeout=PATIENCE), (
                f"/update/news/query_url.cgi?camera_serial=0&software_version={VERSION}.0&software_type=Kinetra"
                "&camera_count=0&operating_system=unknown_64", f"Corvane Kinetra software_version={VERSION}.0"))
            self.assertEqual(requests.get(timeout=PATIENCE), (
                f"/update/version/query_url.cgi?software_type=Kinetra&software_version={VERSION}",
                f"Corvane Kinetra software_version={VERSION}"))
            desktop.wait_for("Kinetra")
            program.process.terminate()
            self.assertEqual(program.process.wait(PATIENCE), 0, program.errors())


if __name__ == "__main__":
    run_tests()
