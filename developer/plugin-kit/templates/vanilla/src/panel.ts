import type { NativePluginApiV1, NativePluginViewContext, PluginViewInstance } from "@quimbel/plugin-api";

export interface PanelOptions {
  readonly title: string;
  readonly className: string;
  readonly context: NativePluginViewContext;
  readonly container: HTMLElement;
  /** Draws something below the heading, and gives back what takes it away. */
  readonly fill?: (place: HTMLElement) => () => void;
}

/** Draws a panel with the plug-in's icon and the label from its settings. Each pane that opens the view gets its own. */
export function createPanel(api: NativePluginApiV1, options: PanelOptions): PluginViewInstance {
  const { title, className, context, container, fill } = options;
  const section = document.createElement("section");
  section.className = className;
  const heading = section.appendChild(document.createElement("h2"));
  const icon = heading.appendChild(document.createElement("img"));
  Object.assign(icon, { alt: "", width: 16, height: 16 });
  const label = heading.appendChild(document.createElement("span"));
  void api.packageAssets.getUrl("assets/icon.svg").then((url) => {
    if (!context.signal.aborted) icon.src = url;
  });
  const empty = fill?.(section.appendChild(document.createElement("div")));
  container.replaceChildren(section);
  context.setTitle(title);

  const showLabel = async () => {
    const value = await api.settings.get("label");
    if (!context.signal.aborted) label.textContent = typeof value === "string" && value !== "" ? value : title;
  };
  void showLabel();
  const subscription = api.settings.subscribe((keys) => {
    if (keys.includes("label")) void showLabel();
  });
  return Object.freeze({
    // The panel comes back with this state after a restart.
    getState: () => Object.freeze({ view: "panel" }),
    destroy() {
      subscription.dispose();
      empty?.();
      section.remove();
    },
  });
}
