export * from './caps.ts'
export * from './detect.ts'
export * from './opencode-session.ts'
