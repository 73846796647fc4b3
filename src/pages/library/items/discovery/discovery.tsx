import { Dialog, lazyView, useRunner } from '#pages/kit/ui'

const Steps = lazyView(async () => (await import('./steps.tsx')).Steps)

interface DiscoveryProps {
  /** The project's folder to begin with. */
  root?: string
  /** The question to begin with. */
  initialQuery?: string
  close(): void
}

/** Finds a server or skill for a need in words, tries what the user has chosen, and activates it in one project. */
export function Discovery({ root = '', initialQuery = '', close }: DiscoveryProps) {
  const runner = useRunner()
  return (
    <Dialog
      title="Автоподбор возможностей"
      className="discovery-dialog"
      width={1120}
      sticky
      busy={runner.busy}
      onClose={close}
    >
      <Steps root={root} initialQuery={initialQuery} runner={runner} />
    </Dialog>
  )
}
