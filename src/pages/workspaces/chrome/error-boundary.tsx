import { Component, type ErrorInfo, type ReactNode } from 'react'
import { Button } from '#pages/kit/ui'
import './error-boundary.css'

interface Props {
  /** An optional layer: it goes without a word. */
  silent?: boolean
  label?: string
  /** Offers to close what failed. */
  onClose?(): void
  children: ReactNode
}

interface State {
  failure?: { error: unknown }
}

function report(error: unknown, componentStack: string): void {
  const text = (error instanceof Error && error.stack) || String(error)
  try {
    globalThis.yelto?.crashReport?.(`region: ${text}\n${componentStack}`)
  } catch {
    // The replacement has to be drawn whatever became of the report.
  }
}

/** Keeps a failure while drawing inside one region of the page; the others go on. */
export class ErrorBoundary extends Component<Props, State> {
  override state: State = {}

  static getDerivedStateFromError(error: unknown): State {
    return { failure: { error } }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    report(error, componentStack ?? '')
  }

  retry = () => this.setState({ failure: undefined })

  override render() {
    const { silent, label = 'Панель дала сбой', onClose, children } = this.props
    const { failure } = this.state
    if (!failure) return children
    if (silent) return null
    const { error } = failure
    return (
      <div className="region-failure" role="alert">
        <strong>{label}</strong>
        <p>{(error instanceof Error && error.message) || String(error)}</p>
        <Button kind="primary" onClick={this.retry}>
          ↻ Повторить
        </Button>
        {onClose && (
          <Button
            onClick={() => {
              this.retry()
              onClose()
            }}
          >
            Закрыть
          </Button>
        )}
      </div>
    )
  }
}
