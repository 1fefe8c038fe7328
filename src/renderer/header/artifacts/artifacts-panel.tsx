/** The place of what a session has produced, beside its chat. */
export const ArtifactsPanel = (_props: { sessionId: string; cwd: string; open: boolean }) => null;
