export { pidAlive } from '#shared/platform'
export { createBackgrounds } from './backgrounds.ts'
export * from './claude-settings.ts'
export { codexConfig, ownPermissions, projectCodexConfig } from './codex-config.ts'
export { codexLoginFile, codexSignedInAs, hasOtherCodexLogin } from './codex-login.ts'
export { codexOverrides, tomlStr } from './codex-options.ts'
export { codexProxies } from './codex-proxies.ts'
export { configuration } from './configuration.ts'
export * from './data-roots.ts'
export { readForeignObject, readOptional, reviseFile, reviseForeignText, versionOf } from './foreign-file.ts'
export { freePort } from './free-port.ts'
export { removeHalfServers } from './half-servers.ts'
export { installStep, missingProgram, missingPrograms } from './install.ts'
export { installScript } from './installed-script.ts'
export * from './instance-markers.ts'
export { parseJsonObject } from './json-object.ts'
export { createKeyStore, type KeyStore } from './key-store.ts'
export { signedInAs } from './logins.ts'
export {
  guardLoopbackPort,
  type LoopbackCall,
  type LoopbackService,
  loopbackPorts,
  onLoopbackPort,
  openOnLoopback,
  SERVICE_PORTS,
  sameToken,
  startLoopbackService,
} from './loopback-service.ts'
export { leaveNpm, leaveNvm, leavePane, leaveTerminal, stripNestedSessionMarkers } from './nested-session.ts'
export { commandLine, installNodeScript, nodeCommand, ownNode } from './node-script.ts'
export { folderOutsideProjects, pathOutsideProjects } from './outside-projects.ts'
export { paneFile } from './pane-file.ts'
export { PICTURE_BYTES, picturesIn } from './pictures.ts'
export { filledProfiles } from './profile-copy.ts'
export { launchProfileProcess } from './profile-process.ts'
export { activeProfileEntry, deletedProfiles, readRegistry, sweepRemovedProfiles } from './profile-registry.ts'
export * from './profile-requests.ts'
export { checkDeps } from './program-check.ts'
export { extractVersion, locate, outputOf, programVersion } from './programs.ts'
export { pathInProject, VERSION_FILES } from './project-path.ts'
export {
  isSent,
  promptPictureFolders,
  promptPictures,
  tidyPromptPictures,
  writePromptPicture,
} from './prompt-pictures.ts'
export { NO_KEYCHAIN, openText, sealText } from './sealing.ts'
export { createSettingsFile, type SettingsFile } from './settings-file.ts'
export { createSettingsInForce, type Settings, type SettingsInForce } from './settings-in-force.ts'
export { chosenHome, HOME_VARIABLES, homesBefore, learnShellHomes, shellHomes } from './shell-homes.ts'
export { createSounds } from './sounds.ts'
export { createStateStore, STATE_VERSION, type StateStore } from './state-store.ts'
export { startTempCleaner } from './temp-cleaner.ts'
export { writeTempFile } from './temp-folder.ts'
export { createWindowPlaces } from './window-geometry.ts'
export { createWindowScale } from './window-scale.ts'
