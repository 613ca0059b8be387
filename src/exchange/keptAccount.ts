/** The device's cookie with what a server that has lost the account needs to make it again. */
export const keptAccountCookie = "plenk-os-account"
