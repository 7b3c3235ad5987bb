import type { DataLayerInternals } from "./internals";
import { linkRewritePort } from "./link-rewrite-port";
import type { RenameOperations } from "./operations/renames";
import { renameCore } from "./rename-core";

export function renameOperations(data: DataLayerInternals): Pick<RenameOperations, "_renameCore" | "_refactorDeps"> {
  return {
    _renameCore: (...args) => renameCore(data, ...args),
    _refactorDeps: (...args) => linkRewritePort(data, ...args),
  };
}
