/*
 * Times restoring deleted notes from the trash, either by calling the data layer for one entry
 * after another or by working the trash page as a user would. The difference shows what the page
 * adds. Creating and deleting the notes is outside the measured time in both cases.
 */
import { TrashPage } from "../../../core-pages/trash/index";
import { noteText, openTestVault } from "../../../ui/vault/data-layer/test-vault";
import "../../../ui/kit/kit.css";

/** Deletes so many notes, and times how long they take to come back: through the page, or without one. */
async function measureRestores(count: number, withPage: boolean): Promise<number> {
  document.body.replaceChildren();
  const files = Array.from({ length: count }, (_, index) => [
    `Note ${index}.md`,
    noteText(`n${index}`, `Note ${index}`),
  ]);
  const { data } = await openTestVault(Object.fromEntries(files));
  for (let index = 0; index < count; index++) await data.delete_(`n${index}`);
  if (!withPage) {
    const entries = await data.listTrash();
    const start = performance.now();
    for (const entry of entries) await data.restoreTrashEntry(entry);
    return performance.now() - start;
  }
  const container = document.createElement("div");
  container.style.height = "700px";
  document.body.append(container);
  const page = new TrashPage(container, () => data);
  await page.load();
  const list = container.querySelector<HTMLElement>(".trash-list")!;
  const bulk = container.querySelector<HTMLButtonElement>(".trash-bulk-restore")!;
  // A marquee over the whole list.
  const { left, top } = list.getBoundingClientRect();
  // Heights are counted from the top of the list, while the mouse events need window coordinates.
  const point = (type: string, y: number) =>
    new MouseEvent(type, { clientX: left + 200, clientY: top + y, bubbles: true, cancelable: true });
  list.dispatchEvent(point("mousedown", 1));
  // Far below the end of the list, so the marquee covers every row however many there are.
  document.dispatchEvent(point("mousemove", 1e6));
  document.dispatchEvent(point("mouseup", 1e6));
  // With 500 notes the button has to read "Bulk restore (500)", otherwise the time would be for
  // fewer notes.
  if (bulk.textContent !== `Bulk restore (${count})`) throw new Error(`Not all are selected: ${bulk.textContent}`);
  const start = performance.now();
  bulk.click();
  await new Promise<void>((resolve) => {
    const status = container.querySelector(".trash-status")!;
    // A change that leaves the status empty is passed over; the first one with text ends the wait.
    new MutationObserver(() => status.textContent && resolve()).observe(status, { childList: true, subtree: true });
  });
  const time = performance.now() - start;
  if (!container.textContent?.includes("Nothing in trash."))
    throw new Error(`Not all came back: ${container.textContent}`);
  page.destroy();
  return time;
}

Object.assign(globalThis, { measureRestores });
