import koffi from 'koffi';

/** The number by which Windows tells why the latest call failed. */
export const lastError = koffi.load('kernel32.dll').func('uint32 __stdcall GetLastError()') as () => number;
