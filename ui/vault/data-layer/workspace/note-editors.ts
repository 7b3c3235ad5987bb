import type { SharePresenceProvider } from "../operations/sharing";

/** Who else writes in the notes of this vault. Sync tells it while some of them are shared. */
export class NoteEditors {
  private provider: SharePresenceProvider | null = null;
  private stopFollowing = () => {};
  private readonly listeners = new Set<() => void>();

  follow(provider: SharePresenceProvider | null): void {
    this.stopFollowing();
    this.provider = provider;
    this.stopFollowing = provider?.onChange(() => this.tell()) ?? (() => {});
    this.tell();
  }

  of(path: string): readonly string[] {
    return [...new Set(this.provider?.editorsOf(path))];
  }

  onChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private tell(): void {
    for (const listener of [...this.listeners]) listener();
  }
}
