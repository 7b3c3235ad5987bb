import type { MobileFilesPlugin } from "./mobile-files";

/** What the native shell of a phone gives the interface. */
export interface QuimbelMobile {
  readonly platform: "ios" | "android";
  /** A shell for trying out how a phone keeps files. None that people install says so. */
  readonly isForValidation?: boolean;
  readonly files?: MobileFilesPlugin;
  /** What else the shell offers, by name. */
  readonly plugins?: Readonly<Record<string, object>>;
  /** Makes an offer usable that isn't in the table yet. */
  registerPlugin?(name: string): object | undefined;
}

/** What hears a plug-in's events; `remove` ends that. */
export interface MobileListener {
  remove(): unknown;
}

declare global {
  var quimbelMobile: QuimbelMobile | undefined;
}

export function getMobileShell(): QuimbelMobile | null {
  return globalThis.quimbelMobile ?? null;
}

/** Gives a plug-in of the shell, the same one each time; fails with `missing` where the shell has none of that name. */
export function createMobilePluginGetter<T extends object>(name: string, missing: string): () => T {
  let found: { readonly shell: QuimbelMobile; readonly plugin: T } | null = null;
  return () => {
    const shell = getMobileShell();
    if (!shell) throw new Error("The bridge to this phone is missing.");
    if (found?.shell !== shell) {
      const plugin = shell.plugins?.[name] ?? shell.registerPlugin?.(name);
      if (!plugin) throw new Error(missing);
      found = { shell, plugin: plugin as T };
    }
    return found.plugin;
  };
}
