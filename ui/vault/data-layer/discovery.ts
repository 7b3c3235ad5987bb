export { discoveryOperations } from "./lifecycle/discovery";
