// Loaded with the first operation: most runs of the application move no conversation.
export { splitSource } from './branch.ts'
export { transferCopy } from './copy.ts'
export { handoff } from './handoff.ts'
export { planHandoff } from './plan.ts'
export { repairConversation, syncConversation } from './sync.ts'
