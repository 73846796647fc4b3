export { createProfileData, type ProfileData } from './subsystem.ts'
