export { savedViewOperations } from "./settings/saved-views";
