export { lifecycleOperations } from "./lifecycle/lifecycle";
