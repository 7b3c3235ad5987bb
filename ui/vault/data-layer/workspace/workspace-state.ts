import type { WorkspaceContext, WorkspacePolicy } from "./workspace-context";

/** Why work of the old workspace ends. */
export type WorkspaceReset = "context" | "policy";

/** The workspace of one data layer, and the one way in which running work learns that it has changed. */
export class WorkspaceState {
  private changes = 0;
  private readonly listeners = new Set<(reset: WorkspaceReset) => void>();

  constructor(
    public context: WorkspaceContext,
    public policy: WorkspacePolicy,
  ) {}

  /** Moves with every switch of workspace or policy. */
  get generation(): number {
    return this.changes;
  }

  /**
   * Gives a check to call after every wait: it throws an abort error once the workspace is another one, so that no
   * work of the old one lands in the new.
   */
  guard(): () => void {
    const { generation } = this;
    return () => {
      if (this.generation !== generation) throw workspaceChangedError();
    };
  }

  advance(): void {
    this.changes += 1;
  }

  /** Tells everybody who remembers something of the workspace to forget it. */
  reset(kind: WorkspaceReset): void {
    for (const listener of [...this.listeners]) listener(kind);
  }

  onReset(listener: (reset: WorkspaceReset) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  get isPersonal(): boolean {
    return this.policy.kind === "personal";
  }
}

function workspaceChangedError(): Error {
  return abortError("Workspace changed");
}

export function abortError(message: string): Error {
  return new DOMException(message, "AbortError");
}
