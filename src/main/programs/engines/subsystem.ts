import { checkDeps, type Settings } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import { createEngineDetection } from './detection.ts'

/** Finds out which agent programs and tools are installed. */
export function createEngines({ settings }: { settings: Settings }) {
  const detection = createEngineDetection({ settings: settings.current })
  return {
    requests: {
      'engines:detect': ({ force }) => detection.detect(force),
      'deps:check': () => checkDeps(settings.current()),
    },
  } satisfies Subsystem
}
