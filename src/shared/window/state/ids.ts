/** Id of a workspace, a pane, a split node or a Claude Code session. */
export const uid = (): string => crypto.randomUUID()

/** Id of a canonical conversation. */
export const cid = (): string => `c_${crypto.randomUUID().replaceAll('-', '')}`
