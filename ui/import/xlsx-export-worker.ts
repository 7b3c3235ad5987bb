import { messageOf } from "../../shared/error-message";
import type { TabularExportSnapshot } from "./tabular-export";
import { writeWorkbook } from "./xlsx-workbook";

export type XlsxExportReply = { readonly bytes: Uint8Array } | { readonly error: string };

addEventListener("message", ({ data }: MessageEvent<TabularExportSnapshot>) => {
  const reply = (value: XlsxExportReply, transfer: Transferable[] = []) => postMessage(value, { transfer });
  try {
    const bytes = writeWorkbook(data);
    reply({ bytes }, [bytes.buffer]);
  } catch (error) {
    reply({ error: messageOf(error) });
  }
});
