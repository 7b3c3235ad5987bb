export { workspaceOperations } from "./workspace/workspace";
