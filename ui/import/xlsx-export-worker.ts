import type { TabularExportSnapshot } from "./tabular-export";
import { answerTask } from "./worker-task";
import { writeWorkbook } from "./xlsx-workbook";

answerTask((snapshot: TabularExportSnapshot) => writeWorkbook(snapshot));
