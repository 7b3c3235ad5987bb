// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { TableColumn } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { startColumnResize } from "./column-gestures";
import type { TableFrame } from "./table-frame";

it.each(["drawn anew", "left"])("lets go of a column that is being widened when its table is %s", (what) => {
  const life = new AbortController();
  const editActiveView = vi.fn();
  // Only what a resize uses is filled in: the signal that ends with the view, and the function
  // that stores the width.
  const view = { signal: life.signal, editActiveView } as unknown as SearchView;
  const table = { setColumnWidth() {} } as unknown as TableFrame;
  const cell = document.body.appendChild(document.createElement("th"));
  const handle = cell.appendChild(document.createElement("span"));
  const column = { key: "title", entry: { key: "title" } } as unknown as TableColumn;
  const pointer = { pointerId: 1, button: 0, bubbles: true };
  startColumnResize(view, table, new PointerEvent("pointerdown", pointer), cell, column, handle);
  // The handle leaves the page along with its cell, so the events that follow can't reach the drag
  // through it.
  cell.remove();
  if (what === "left") life.abort();
  // Sent to the body, the events bubble up to the document, where the drag listens.
  document.body.dispatchEvent(new PointerEvent("pointermove", { ...pointer, clientX: 300 }));
  document.body.dispatchEvent(new PointerEvent("pointerup", pointer));
  expect(document.documentElement.className).toBe("");
  // A table drawn anew still stores the width once. A view that was left stores nothing, although
  // the pointer is let go afterwards.
  expect(editActiveView).toHaveBeenCalledTimes(what === "left" ? 0 : 1);
});
