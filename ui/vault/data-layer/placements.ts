export { placementOperations } from "./settings/placements";
