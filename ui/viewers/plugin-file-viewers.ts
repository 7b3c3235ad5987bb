/** What a plug-in's file viewer is mounted with. */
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

/** Mounts the file viewers of plug-ins. Refusals are errors with a sentence for the person. */
export interface PluginFileViewers {
  mount(request: PluginViewerRequest): Promise<PluginViewerHandle>;
}

let provided: PluginFileViewers | null = null;

/** To be called by whoever runs plug-ins. The answer takes it back. */
export function providePluginFileViewers(viewers: PluginFileViewers): () => void {
  provided = viewers;
  return () => {
    if (provided === viewers) provided = null;
  };
}

export function pluginFileViewers(): PluginFileViewers | null {
  return provided;
}
