import { foldLongRuns } from "../long-runs";

/** The data of pictures that are written out in the text. The words behind a picture would be far away. */
export const pictureData = foldLongRuns({
  pattern: /(!\[[^\]]{0,500}\]\(<?data:[^,\s)]{0,200},)([^\s)>]+)/g,
  least: 5000,
  title: "The picture's data",
});
