export { activate as default } from "./live";
