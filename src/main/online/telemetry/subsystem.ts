import { configuration, type Settings } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { Terminals } from '#main/programs/terminals'
import { platform } from '#shared/platform'
import { createUsageEvents } from './usage-events.ts'

export interface TelemetryDeps {
  userData: string
  settings: Settings
  terminals: Pick<Terminals, 'on'>
}

/** Anonymous usage events, sent only with the user's consent. */
export function createTelemetry({ userData, settings, terminals }: TelemetryDeps) {
  const { version, smoke, apiBase } = configuration
  const { trackFunnel } = createUsageEvents({
    folder: userData,
    isEnabled: () => !smoke && apiBase !== '' && settings.current().telemetryOptIn,
    apiBase,
    version,
    platform: platform.id,
  })
  terminals.on('launching', () => trackFunnel('first_pane_spawned'))

  return {
    start: [{ name: 'usage', after: ['window'], run: () => trackFunnel('app_open') }],
  } satisfies Subsystem
}
