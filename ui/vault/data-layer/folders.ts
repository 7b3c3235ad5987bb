export { folderOperations } from "./moves/folders";
