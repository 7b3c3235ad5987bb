export { referenceOperations } from "./references/references";
