/** The place of a box file shown large, above the window. */
export const ArtifactPreview = (_props: { path: string; onClose: () => void }) => null;
