/** What an adapter can do whose program resumes the sessions that we write. */
export const NATIVE_SESSIONS = {
  level: 'native',
  canDiscover: true,
  canRead: true,
  canWrite: true,
  canAppend: true,
  canAssignId: true,
} as const
