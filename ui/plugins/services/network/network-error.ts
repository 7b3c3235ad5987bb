import type { PluginErrorCode } from "../../../records/plugin-api/error-codes";
import { PluginHostError } from "../../contracts/errors";

export type PluginNetworkErrorCode = Extract<
  PluginErrorCode,
  | "invalid-input"
  | "permission-denied"
  | "workspace-unavailable"
  | "conflict"
  | "rate-limit"
  | "size-limit"
  | "transport-unavailable"
  | "timeout"
  | "cancelled"
>;

/** What went wrong with a request of a plug-in. No message holds anything of the request itself. */
export class PluginNetworkError extends PluginHostError {
  constructor(
    override readonly code: PluginNetworkErrorCode,
    /** Which rule it was, in kebab case. */
    readonly reason: string,
    message: string,
    cause?: unknown,
  ) {
    super(code, message, { cause });
  }
}
