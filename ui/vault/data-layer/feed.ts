export { feedOperations } from "./lifecycle/feed";
