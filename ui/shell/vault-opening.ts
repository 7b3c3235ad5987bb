import { afterKeptTyping, goOnWhenReady } from "../kit/keep-typing";

let opening: Promise<true | null> | null = null;

/** Tells that a vault is being opened, until its workspace is shown or the attempt has failed. */
export function vaultIsOpening(shown: Promise<unknown>): void {
  const ending: Promise<true | null> = shown
    .then(
      () => true as const,
      () => null,
    )
    .finally(() => {
      if (opening === ending) opening = null;
    });
  opening = ending;
}

/**
 * Does what a person asks of the vault. While one is being opened that waits, and with it what is typed next: the
 * vault's workspace takes the place of all that was shown before.
 */
export function onceVaultIsOpen(ask: () => void): void {
  const goOn = () => {
    if (opening) void goOnWhenReady(opening, ask);
    else ask();
  };
  if (opening) afterKeptTyping(goOn);
  else ask();
}

/**
 * For what shows something without a vault, too, as opening a large one takes long: does it at once, and again in the
 * vault's workspace.
 */
export function nowAndOnceVaultIsOpen(ask: () => void): void {
  void opening?.then((isOpen) => isOpen && ask());
  ask();
}
