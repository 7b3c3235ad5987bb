import { openWhenLoaded } from "../../kit/keep-typing";
import type { OpenPropertyConfigPanel } from "./property-config";

/** The application's own panel. It is loaded when it is first asked for, and takes what is typed meanwhile. */
export const openUsualPropertyConfigPanel: OpenPropertyConfigPanel = (existingKeys, options) =>
  openWhenLoaded(import("../properties/config/property-config-panel"), ({ openPropertyConfigPanel }) =>
    openPropertyConfigPanel(existingKeys, options),
  );
