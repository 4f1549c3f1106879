export { listPrinters } from '../printing/printers.ts';
export { printPicture } from '../windows/picture-job.ts';
