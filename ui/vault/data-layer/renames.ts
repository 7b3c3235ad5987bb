export { renameOperations } from "./moves/renames";
