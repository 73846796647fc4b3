export interface InstalledExtension {
  enabled: boolean
  manifest: {
    id: string
    name: string
    pages?: readonly { id: string; title: string }[]
    commands?: readonly { id: string; title: string }[]
  }
}

export type ExtensionAction = 'list' | 'page' | 'command' | 'surface-visibility'
