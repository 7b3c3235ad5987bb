/*
 * Packs the bytes of each task and hands the result over.
 */
import { answerTasks } from "../../import/worker-task";
import { gzipBytes } from "./gzip";

answerTasks(async (bytes: Uint8Array, { handOver }) => {
  const packed = await gzipBytes(bytes);
  handOver(packed);
  return packed;
});
