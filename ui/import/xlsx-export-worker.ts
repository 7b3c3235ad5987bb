/*
 * Builds a workbook in a worker and hands its bytes over instead of copying them.
 */
import type { TabularExportSnapshot } from "./tabular-export";
import { answerTasks } from "./worker-task";
import { writeWorkbook } from "./xlsx-workbook";

answerTasks((snapshot: TabularExportSnapshot, { handOver }) => {
  const bytes = writeWorkbook(snapshot);
  handOver(bytes);
  return bytes;
});
