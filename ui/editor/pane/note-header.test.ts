// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { PropertyPort } from "../kit/contracts/property-port";
import { createPropertyEditorHost } from "../properties/property-editor-host";
import { createNoteHeader } from "./note-header";

it("hands over a date that is being typed while its port still takes it", () => {
  const values = { type: "task", due: "2026-12-30" };
  const write = vi.fn(async () => ({ status: "written" as const }));
  const port = {
    snapshot: () => ({ revision: "1", values }),
    resolve: (key: string) => ({ key, label: "Due", type: "formatted-date" }),
    get: () => values.due,
    write,
  } as unknown as PropertyPort;
  const header = createNoteHeader({
    getPort: () => port,
    resolveType: () => ({ headerProperties: [{ key: "due", create: true, from: "task" }] }),
    host: createPropertyEditorHost({}),
    noteId: "a",
    onError: vi.fn(),
  });
  document.body.append(header.el);
  header.refresh();
  const input = header.el.querySelector("input")!;
  input.focus();
  input.dispatchEvent(new KeyboardEvent("keydown", { key: "5", bubbles: true }));
  input.value = "2026-05-30";
  input.dispatchEvent(new Event("change"));
  expect(write).not.toHaveBeenCalled();
  header.destroy();
  expect(write).toHaveBeenCalledExactlyOnceWith("due", "2026-05-30", { source: "inline" });
});
