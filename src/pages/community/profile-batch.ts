/** Users whose profiles go into the next look-up, in the order in which they were wanted. */
export const pendingProfiles = new Set<string>()

/** Set while that look-up waits for more of them. */
export const profileTimer: { current?: ReturnType<typeof setTimeout> } = {}
