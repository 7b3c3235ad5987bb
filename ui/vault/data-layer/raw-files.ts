export { rawFileOperations } from "./files/raw-files";
