/** What the notes take over of an issue. */
export interface JiraIssueProjection {
  readonly key: string;
  readonly updated: string;
  readonly status: string;
  /** Empty for an issue that nobody has. */
  readonly assignee: string;
}

type Json = Readonly<Record<string, unknown>>;

const recordOf = (value: unknown): Json => (typeof value === "object" && value !== null ? (value as Json) : {});
const isText = (value: unknown): value is string => typeof value === "string";

/** The issues of one answer, or null when it isn't shaped like one. */
export function parseJiraIssuePageResponse(body: unknown): readonly JiraIssueProjection[] | null {
  const { issues } = recordOf(body);
  if (!Array.isArray(issues)) return null;
  const found: JiraIssueProjection[] = [];
  for (const issue of issues) {
    const { key, fields } = recordOf(issue);
    const { status, assignee, updated } = recordOf(fields);
    const { name } = recordOf(status);
    if (!isText(key) || !isText(name)) return null;
    const { displayName } = recordOf(assignee);
    found.push({
      ...{ key, status: name, assignee: isText(displayName) ? displayName : "" },
      updated: isText(updated) ? updated : "",
    });
  }
  return found;
}
