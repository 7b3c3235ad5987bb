import { Slot } from "../../shared/slot";

/** What the page that shows a file asks of a plug-in's viewer. */
export interface PluginViewerRequest {
  readonly viewerId: string;
  readonly path: string;
  readonly container: HTMLElement;
  readonly initialState: unknown;
  /** Whether the person named the viewer, or had set it for such files. */
  readonly selection: string;
  readonly signal: AbortSignal;
  publishState(state: unknown): void;
  setTitle(title: string): void;
  /** The plug-in is gone, and its viewer with it. */
  onInvalidated(): void;
}

export interface PluginViewerHandle {
  destroy(): void | Promise<void>;
  getState?(): unknown;
}

export interface PluginViewerChoice {
  readonly id: string;
  readonly title: string;
}

/** The file viewers of plug-ins. Refusals are errors with a sentence for the person. */
export interface PluginFileViewers {
  mount(request: PluginViewerRequest): Promise<PluginViewerHandle>;
  /** Those that can show a file. */
  candidates(path: string): readonly PluginViewerChoice[];
  /** The viewer that shows all files of this kind; null for the application's own. */
  defaultFor(path: string): string | null;
  setDefault(path: string, viewerId: string | null): void;
}

const provided = new Slot<PluginFileViewers>();
const listeners = new Set<() => void>();

/** To be called by whoever runs plug-ins, again whenever their viewers changed. The answer takes it back. */
export function providePluginFileViewers(viewers: PluginFileViewers): () => void {
  const remove = provided.put(viewers);
  for (const listener of [...listeners]) listener();
  return remove;
}

export function pluginFileViewers(): PluginFileViewers | null {
  return provided.current;
}

/** Told when viewers came or went: plug-ins start after the first files are there. The answer ends that. */
export function onPluginFileViewersChange(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
