export { linkBindingOperations } from "./links/link-bindings";
