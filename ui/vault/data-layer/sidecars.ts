export { sidecarOperations } from "./files/sidecars";
