import { holdWindow } from '#pages/kit/system'
import { lazyView } from '#pages/kit/ui'
import type { PagePart } from '#pages/model/parts'

/** Publications end with the application, so the user is asked before he ends it. */
function guardPublications(): () => void {
  const running = new Set<string>()
  const end = yelto.onHostingProgress(({ jobId, kind, state }) => {
    if (kind === 'deploy' && state === 'running') running.add(jobId)
    else running.delete(jobId)
  })
  const letGo = holdWindow(() => running.size > 0)
  return () => {
    end?.()
    letGo()
  }
}

export const hostingPart: PagePart = {
  screens: { hosting: lazyView(async () => (await import('./hosting-view.tsx')).HostingView) },
  watchers: { publications: guardPublications },
}
