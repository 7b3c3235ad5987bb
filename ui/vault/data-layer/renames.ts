import type { DataLayerInternals } from "./internals";
import { linkRewritePort } from "./link-rewrite-port";
import type { RenameOperations } from "./operations/renames";

export function renameOperations(data: DataLayerInternals): Pick<RenameOperations, "_refactorDeps"> {
  return {
    _refactorDeps: (...args) => linkRewritePort(data, ...args),
  };
}
