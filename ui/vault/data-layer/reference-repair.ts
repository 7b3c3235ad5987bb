export { referenceRepairOperations } from "./references/reference-repair";
