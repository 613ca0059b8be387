/** Sizes of whole files as people know them from their file manager: "0.1 MB", "1.2 GB". */
export const formatFileSize = (bytes: number): string =>
  bytes >= 1e9 ? `${(bytes / 1e9).toFixed(1)} GB` : `${Math.max(0.1, bytes / 1e6).toFixed(1)} MB`
