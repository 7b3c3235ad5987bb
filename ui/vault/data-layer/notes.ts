export { noteOperations } from "./notes/notes";
