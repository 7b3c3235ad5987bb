export { historyOperations } from "./history/history";
