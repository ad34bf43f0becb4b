#!/usr/bin/env python3
"""Listens to the workstation's stream until its input ends. Prints how many frames have come, and how many between
them haven't."""
import pathlib
import select
import sys

sys.path.append(str(pathlib.Path(__file__).parents[1] / "workstation/streaming/testing"))
from stream_client_for_tests import StreamClient  # noqa: E402

numbers = []
with StreamClient() as client:
    client.connect()
    while True:
        ready, _, _ = select.select([client.data, sys.stdin], [], [])
        if client.data in ready:
            numbers.append(client.frame()["number"])
        elif sys.stdin in ready:
            break
# They begin anew when the cameras start, and with every take.
print(len(numbers), sum(max(number - before - 1, 0) for before, number in zip(numbers, numbers[1:])))
