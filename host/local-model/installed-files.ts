export type PreparedModel =
  /** The absolute path of the model's file. It never leaves the host and the engine. */
  | { readonly ok: true; readonly path: string }
  | { readonly ok: false; readonly code: "not-installed" | "verification-failed" };

/** Gives the engine the files of installed models. */
export interface InstalledModelFiles {
  /** Makes sure before each load that a model's file is still the one that was installed. */
  prepareForLoad(modelId: string, options?: { readonly onDemand?: boolean }): Promise<PreparedModel>;
}
