export { searchSourceOperations } from "./lifecycle/search-sources";
