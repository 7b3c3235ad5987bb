/*
 * Parses office files off the main thread, answering each request with what readOfficeDocument
 * makes of its bytes.
 */
import { answerTasks } from "../../import/worker-task";
import { type OfficeDocumentOptions, readOfficeDocument } from "./read-document";

export interface OfficeRequest {
  readonly bytes: Uint8Array;
  readonly options: Omit<OfficeDocumentOptions, "signal">;
}

answerTasks(({ bytes, options }: OfficeRequest) => readOfficeDocument(bytes, options));
