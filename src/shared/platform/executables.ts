import { words } from '#shared/base'
/**
 * Files that run code when they are opened. Many of the later ones belong to built-in Windows handlers that run code
 * or reach out over SMB, and a file that came by git clone carries no download mark, so no warning would appear.
 */
export const EXECUTABLE_EXTS: readonly string[] = words(`
  exe bat cmd com scr msi msp ps1 psm1 vbs vbe js jse wsf wsh hta chm xll library-ms searchconnector-ms
  settingcontent-ms diagcab appinstaller appx msix msixbundle appxbundle mht mhtml cpl lnk reg jar pif url scf msc
  application appref-ms gadget ws wsc py pyw rb pl sh bash vb vbscript inf iso vhd vhdx diagcfg diagpkg xlam search-ms
  rdp theme themepack img wsb jnlp mde accde ade adp sct shb shs website xbap ps1xml psc1 psd1
`)

export const MAC_EXECUTABLE_EXTS: readonly string[] = words(
  'command app pkg dmg scpt applescript workflow terminal action zsh',
)

export const LINUX_EXECUTABLE_EXTS: readonly string[] = ['desktop', 'appimage', 'run']
