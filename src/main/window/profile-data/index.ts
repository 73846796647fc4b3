export { textsInUse } from './lasting-values.ts'
export { createProfileData, type ProfileData } from './subsystem.ts'
