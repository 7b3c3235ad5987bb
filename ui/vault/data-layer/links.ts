export { linkOperations } from "./links/links";
