import type { PluginThemeState } from "../../records/plugin-api/method-values";

/** How the window looks, for plug-ins that draw in it. */
export function createThemeSource(root = document.documentElement) {
  const get = (): PluginThemeState =>
    Object.freeze({ mode: root.dataset["theme"] === "light" ? "light" : "dark", contrast: "normal" });
  return {
    get,
    /** Tells of every change of the theme, also of one as light or as dark as the last. */
    subscribe(listener: (theme: PluginThemeState) => void): () => void {
      const changed = new MutationObserver(() => listener(get()));
      changed.observe(root, { attributeFilter: ["data-theme", "data-theme-preset"] });
      return () => changed.disconnect();
    },
  };
}
