import type { PreviewRendererHandle, PreviewRendererInput } from "../preview-renderer";
import { CsvView } from "./csv-view";
import { type TableReaders, workerReaders } from "./table-readers";
import { TableStage } from "./table-stage";
import "./tabular.css";
import { WorkbookView } from "./workbook-view";

/** Shows a CSV file or a workbook as a table. It is only looked at, never written. */
export async function renderTabularView(
  container: HTMLElement,
  input: PreviewRendererInput,
  readers: TableReaders = workerReaders,
): Promise<PreviewRendererHandle> {
  const stage = new TableStage(container, input);
  if (input.viewer.id === "csv") void new CsvView(stage, readers).read();
  else void new WorkbookView(stage, readers).load();
  return { destroy: () => stage.destroy() };
}
