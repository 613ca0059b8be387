let suppressed = false

/** Keeps the request to install the application away while something else has the user's attention. */
export const suppressInstallNudge = (): void => {
  suppressed = true
}

export const isInstallNudgeSuppressed = (): boolean => suppressed
