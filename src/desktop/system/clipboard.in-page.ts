// Each function runs in the helper page and refers to nothing outside itself. Images travel as PNG in base64.

export const readText = () => navigator.clipboard.readText()

export const writeText = (text: string) => navigator.clipboard.writeText(text)

export async function readImage(): Promise<string | undefined> {
  for (const item of await navigator.clipboard.read()) {
    if (!item.types.includes('image/png')) continue
    const reader = new FileReader()
    reader.readAsDataURL(await item.getType('image/png'))
    await new Promise((done) => {
      reader.onload = done
    })
    return String(reader.result).split(',')[1]
  }
}

export function writeImage(base64: string): Promise<void> {
  const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))
  return navigator.clipboard.write([new ClipboardItem({ 'image/png': new Blob([bytes], { type: 'image/png' }) })])
}
