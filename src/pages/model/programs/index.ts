export { type EngineCard, LAPTOP } from './cards.tsx'
export { InstallHelp, installInTerminal, useInstalling } from './install-help.tsx'
export { isMissing, MISSING_LINE, NOT_INSTALLED, useMarkedPrograms, useMissingPrograms } from './missing.ts'
export { useEnginesStore } from './store.ts'
