import "./memory-limit";
import "pdfjs-dist/build/pdf.worker.min.mjs";
