import { Dialog, lazyView } from '#pages/kit/ui'
import type { PromptLibraryProps } from './library-body.tsx'
import './prompts.css'

const LibraryBody = lazyView(async () => (await import('./library-body.tsx')).LibraryBody)

/** The user's saved prompts. The frame is there at once, so that no key goes to the terminal below. */
export const PromptLibrary = (props: PromptLibraryProps) => (
  <Dialog
    title="📚 Библиотека промптов"
    label="Библиотека промптов"
    className="prompt-library"
    width={880}
    onClose={props.onClose}
  >
    <LibraryBody {...props} />
  </Dialog>
)
