import type { PreviewRendererHandle, PreviewRendererInput } from "../preview-renderer";
import { CsvView } from "./csv-view";
import { openTableFile } from "./table-file";
import { TableStage } from "./table-stage";
import "./tabular.css";
import { WorkbookView } from "./workbook-view";

/** Shows a CSV file or a workbook as a table. It is only looked at, never written. */
export async function renderTabularView(
  container: HTMLElement,
  input: PreviewRendererInput,
  openFile = openTableFile,
): Promise<PreviewRendererHandle> {
  const stage = new TableStage(container, input, openFile);
  if (input.viewer.id === "csv") void new CsvView(stage).read();
  else void new WorkbookView(stage).load();
  return { destroy: () => stage.destroy() };
}
