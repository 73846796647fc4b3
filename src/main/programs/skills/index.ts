export { moveToSkillBackup, skillBackups } from './backup.ts'
export { INSTALL_MARKER, readMarkerItemId } from './marker.ts'
export { skillRoots } from './own/places.ts'
export { claudeSkillOverrides, codexSkillsOverride, hiddenUntilItEnds, switchesFor } from './reach/launch.ts'
export { removeSkillReach } from './reach/rules.ts'
export { serversBeyond } from './reach/servers.ts'
export { createSkills, type Skills } from './subsystem.ts'
export {
  isSkillName,
  readSkillVisibilities,
  removeSkillVisibility,
  resolveSkillVisibilityPaths,
  setSkillVisibility,
  skillDirNames,
} from './visibility/switches.ts'
