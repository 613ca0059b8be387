let suppressed = false

/** Something else has the user's attention, so nobody is asked to install the application. */
export const suppressInstallNudge = (): void => {
  suppressed = true
}

export const isInstallNudgeSuppressed = (): boolean => suppressed
