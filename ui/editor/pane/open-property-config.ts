import { openWhenLoaded } from "../../kit/keep-typing";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { OpenPropertyConfigPanel } from "./property-config";

/** The application's own panel. It is loaded when it is first asked for, and takes what is typed meanwhile. */
export function usualPropertyConfigPanel(vault: VaultDataLayer): OpenPropertyConfigPanel {
  return (existingKeys, options) =>
    openWhenLoaded(import("../properties/config/property-config-panel"), ({ propertyConfigPanel }) =>
      propertyConfigPanel(vault)(existingKeys, options),
    );
}
