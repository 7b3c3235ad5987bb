export { auditOperations } from "./audit/property-audit";
