export { moveOperations } from "./moves/moves";
