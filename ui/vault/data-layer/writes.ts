export { writeOperations } from "./writing/writes";
