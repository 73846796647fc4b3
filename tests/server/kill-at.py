"""Runs a program and kills it at one of its lines: kill-at.py 120 program.py arguments…
With 0 it lives, and the number of lines that it ran goes to the standard error."""

import os
import runpy
import signal
import sys

last = int(sys.argv[1])
program = sys.argv[2]
lines = 0


def trace(frame, event, _):
    global lines
    if frame.f_code.co_filename != program:
        return None
    if event == "line":
        lines += 1
        if lines == last:
            os.kill(os.getpid(), signal.SIGKILL)
    return trace


sys.argv = sys.argv[2:]
sys.settrace(trace)
try:
    runpy.run_path(program, run_name="__main__")
finally:
    sys.settrace(None)
    sys.stderr.write("lines: {}\n".format(lines))
