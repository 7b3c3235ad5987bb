export { assetOperations } from "./files/assets";
