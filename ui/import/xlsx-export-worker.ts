import type { TabularExportSnapshot } from "./tabular-export";
import { answerTasks } from "./worker-task";
import { writeWorkbook } from "./xlsx-workbook";

answerTasks((snapshot: TabularExportSnapshot) => writeWorkbook(snapshot));
