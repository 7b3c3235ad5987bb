/**
 * Takes what is typed while something that will hear it still loads. The answer ends that, and hands it to the
 * element that has the focus by then.
 */
export function keepTyping(): () => void {
  const typed: KeyboardEvent[] = [];
  const take = (event: KeyboardEvent) => {
    const isText = event.key.length === 1 || event.key === "Enter" || event.key === "Backspace";
    if (!isText || event.ctrlKey || event.metaKey || event.altKey || event.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    typed.push(event);
  };
  window.addEventListener("keydown", take, { capture: true });
  return () => {
    window.removeEventListener("keydown", take, { capture: true });
    for (const { key, code } of typed) {
      // Unlike a new value, this is heard as input and can be undone.
      if (key.length === 1) document.execCommand("insertText", false, key);
      else if (key === "Backspace") document.execCommand("delete");
      else {
        const again = new KeyboardEvent("keydown", { key, code, bubbles: true, cancelable: true });
        document.activeElement?.dispatchEvent(again);
      }
    }
    typed.length = 0;
  };
}
