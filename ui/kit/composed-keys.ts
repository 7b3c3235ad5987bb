/** What the window would take for a command, also from a text. */
const COMMANDS = /^(?:Enter|Escape|Tab|Arrow\w+)$/;

/**
 * While an input method composes a word, these keys are its own: the arrows go through its candidates, Enter takes one,
 * and Escape gives them up. Nothing around the text may leave or close for them.
 */
export function leaveKeysToInputMethods(): () => void {
  const keepFromPage = (event: KeyboardEvent) => {
    if (event.isComposing && COMMANDS.test(event.key)) event.stopPropagation();
  };
  document.addEventListener("keydown", keepFromPage, { capture: true });
  return () => document.removeEventListener("keydown", keepFromPage, { capture: true });
}
