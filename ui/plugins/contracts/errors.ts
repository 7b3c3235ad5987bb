import { isPluginErrorCode, PLUGIN_ERRORS } from "../../records/plugin-api/error-codes";

/** The host refused or gave up something. Its message is the host's own and may be shown. */
export class PluginHostError extends Error {
  override readonly name = "PluginHostError";

  constructor(
    readonly code: string,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }

  /** Whether the same may work later. Plug-ins ask for it. */
  get retryable(): boolean {
    return isPluginErrorCode(this.code) && PLUGIN_ERRORS[this.code].retryable;
  }
}

/** The code of a plug-in failed out of the host's sight, with what it said of that. */
export class PluginCodeError extends Error {
  override readonly name = "PluginCodeError";

  constructor(said = "The plugin says that it failed.") {
    super(said);
  }
}

/** Said of a native plug-in that nothing can start. */
export const ACTIVATE_MISSING = "The plugin's entry exports no activate function.";

/** A registry refused what a plug-in contributes, or what somebody asked of it. */
export class PluginContributionError extends Error {
  override readonly name = "PluginContributionError";

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/** What went wrong with a plug-in, in the host's own words: what the plug-in threw never gets here. */
export interface PluginHostDiagnostic {
  readonly pluginId: string;
  readonly code: string;
  readonly message: string;
  /** What was going on, such as "activation". */
  readonly phase: string;
}

/** Takes failures that stop nothing. */
export type ReportPluginError = (
  error: unknown,
  context: { readonly pluginId: string; readonly phase: string },
) => void;
