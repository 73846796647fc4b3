export { CategoryPicker } from './category-picker.tsx'
export { badge, fmtSize } from './format.ts'
export { ProfilesModal } from './profiles-modal.tsx'
export { openProfiles, useProfileStore } from './store.ts'
