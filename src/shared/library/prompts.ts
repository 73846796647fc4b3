export interface SavedPrompt {
  id: string
  title: string
  body: string
  tags?: readonly string[]
}
