export { openProfiles, useProfileStore } from './store.ts'
