import type { PartitionRules } from '#desktop'
import { yeltoPath } from '#main/base/platform'
import { lazy, type Subsystem } from '#main/base/subsystem'
import type { AgentTabs } from '#main/browser/panes'
import type { Shell } from '#main/window/shell'
import { BrowserChecksService } from './service.ts'

export interface BrowserChecksDeps {
  shell: Pick<Shell, 'ui' | 'broadcast'>
  agentTabs(): Promise<AgentTabs>
  /** What web pages may do, without the scripts that fill in logins. */
  webRules(): Promise<PartitionRules>
}

/** Saved checks of sites, which run without a model in a browser of their own. */
export function createBrowserChecks({ shell, agentTabs, webRules }: BrowserChecksDeps) {
  let tidied: Promise<void> | undefined
  let isMade = false
  const checks = lazy(() => {
    isMade = true
    return new BrowserChecksService({
      directory: yeltoPath('browser-checks'),
      changed: () => shell.broadcast('browserChecks:changed', null),
      async open(scenario) {
        const { openBrowserCheckSession, removeLeftSessions } = await import('./session.ts')
        const [web, rules] = await Promise.all([shell.ui().desktop.web(), webRules()])
        tidied ??= removeLeftSessions(web, rules).catch((error) => console.error('[browser-checks]', error))
        await tidied
        return openBrowserCheckSession(web, rules, scenario)
      },
    })
  })

  return {
    requests: {
      'browserChecks:list': () => checks().list(),
      'browserChecks:save': (scenario, digest) => checks().save(scenario, digest),
      'browserChecks:start': (input) => checks().start(input),
      'browserChecks:stop': (id) => checks().stop(id),
      'browserChecks:screenshot': (id, step) => checks().screenshot(id, step),
      async 'browserChecks:targets'(paneId, tabId) {
        const driver = (await agentTabs()).driverForTab(paneId, tabId)
        if (!driver) throw new Error('Вкладка недоступна')
        return driver.replayTargets()
      },
      async 'browserChecks:pickUpload'({ window }) {
        const title = 'Файл для браузерной проверки (будет отправлен выбранному сайту)'
        return (await shell.ui().desktop.dialogs.openFile({ title, filters: [] }, window)) ?? null
      },
    },
    quit: { saves: [{ name: 'browser-checks', run: () => (isMade ? checks().dispose() : undefined) }] },
  } satisfies Subsystem
}
