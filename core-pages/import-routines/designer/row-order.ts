/** Lets rows of a list change places: each is drawn by its handle, or moved by the arrows while that has the focus. */
export function letRowsMove(list: HTMLElement, handle: string, move: (from: number, to: number) => void): void {
  // Read anew at each call, so that indexes fit the rows as they stand after a move.
  const rows = () => [...list.children] as HTMLElement[];
  // Gives -1 for a target outside the rows, such as the list itself; looking up a row by that
  // finds nothing.
  const indexOf = (target: EventTarget | null) =>
    rows().findIndex((row) => target instanceof Node && row.contains(target));
  const isAbove = (row: HTMLElement, { clientY }: DragEvent) => {
    const { top, height } = row.getBoundingClientRect();
    return clientY < top + height / 2;
  };
  const clear = () => {
    for (const row of rows()) delete row.dataset["drop"];
  };
  // -1 while no row of this list is being dragged, so drags that began elsewhere are ignored.
  let dragged = -1;
  list.addEventListener("dragstart", (event) => {
    dragged = indexOf(event.target);
    const row = rows()[dragged];
    if (row) event.dataTransfer?.setDragImage(row, 0, 0);
    event.dataTransfer?.setData("text/plain", "");
  });
  list.addEventListener("dragover", (event) => {
    const row = rows()[indexOf(event.target)];
    if (dragged < 0 || !row) return;
    // Without this the browser refuses the drop, and the drop handler is never called.
    event.preventDefault();
    clear();
    row.dataset["drop"] = isAbove(row, event) ? "before" : "after";
  });
  list.addEventListener("drop", (event) => {
    const over = indexOf(event.target);
    const row = rows()[over];
    if (dragged < 0 || !row) return;
    event.preventDefault();
    const target = isAbove(row, event) ? over : over + 1;
    // Taking the row out shifts the later ones up by one. Row 1 dropped below row 3 has target 4
    // and ends at 3; dropped just above row 2 it has target 2, ends at 1 and doesn't move.
    const to = dragged < target ? target - 1 : target;
    if (to !== dragged) move(dragged, to);
  });
  list.addEventListener("dragend", () => {
    dragged = -1;
    clear();
  });
  list.addEventListener("keydown", (event) => {
    const step = event.key === "ArrowUp" ? -1 : event.key === "ArrowDown" ? 1 : 0;
    const from = indexOf(event.target);
    // The first row can't go up nor the last one down, as there is no row to change places with.
    if (step === 0 || !(event.target as Element).matches(handle) || !rows()[from + step]) return;
    event.preventDefault();
    move(from, from + step);
  });
}
