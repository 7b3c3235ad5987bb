const listeners = new Set<() => void>();

/** Told when the model that was selected may no longer be the one, or no longer be there. */
export function onModelSelectionChange(listener: () => void): () => void {
  const entry = () => listener();
  listeners.add(entry);
  return () => listeners.delete(entry);
}

/** Lets whoever shows or holds the selected model read it again. */
export function refreshModelSelection(): void {
  for (const listener of [...listeners]) listener();
}
