#pragma once

// The moment from which the workstation counts its time, the time stamps of frames included.

// Makes it the present one. What the cameras have seen before doesn't reach the document any more.
// A take that is being recorded keeps its time: then this does nothing.
void ResetTimeBase();

// Seconds since then. Any thread may ask.
double GetCaptureTime();
