export { taskOperations } from "./notes/tasks";
