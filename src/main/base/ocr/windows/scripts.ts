// For Windows PowerShell 5.1, which still reaches the Windows Runtime. Each prints one line of JSON and ends with 0.

/** Makes the console write UTF-8: its old code page garbles Cyrillic. */
const UTF8 = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
`
const LOAD_OCR = '[void][Windows.Media.Ocr.OcrEngine, Windows.Foundation, ContentType = WindowsRuntime]'

/** Reads the picture named by YELTO_OCR_PATH. */
export const RECOGNIZE_SCRIPT = `${UTF8}
try {
  $path = $env:YELTO_OCR_PATH
  if (-not $path -or -not (Test-Path -LiteralPath $path -PathType Leaf)) { throw 'нет файла' }
  Add-Type -AssemblyName System.Runtime.WindowsRuntime
  ${LOAD_OCR}
  [void][Windows.Storage.StorageFile, Windows.Storage, ContentType = WindowsRuntime]
  [void][Windows.Graphics.Imaging.BitmapDecoder, Windows.Graphics, ContentType = WindowsRuntime]
  $asTask = [System.WindowsRuntimeSystemExtensions].GetMethods() | Where-Object {
    $_.Name -eq 'AsTask' -and $_.GetParameters().Count -eq 1 -and
    $_.GetParameters()[0].ParameterType.Name -match '^IAsyncOperation.1$'
  } | Select-Object -First 1
  function Wait-For($operation, [type]$result) {
    $task = $asTask.MakeGenericMethod($result).Invoke($null, @($operation))
    $task.Wait() | Out-Null
    $task.Result
  }
  $engine = [Windows.Media.Ocr.OcrEngine]::TryCreateFromUserProfileLanguages()
  if ($null -eq $engine) { throw 'в системе нет языкового пакета OCR' }
  $file = Wait-For ([Windows.Storage.StorageFile]::GetFileFromPathAsync($path)) ([Windows.Storage.StorageFile])
  $stream = Wait-For ($file.OpenAsync([Windows.Storage.FileAccessMode]::Read)) ([Windows.Storage.Streams.IRandomAccessStream])
  $decoder = Wait-For ([Windows.Graphics.Imaging.BitmapDecoder]::CreateAsync($stream)) ([Windows.Graphics.Imaging.BitmapDecoder])
  $bitmap = Wait-For ($decoder.GetSoftwareBitmapAsync()) ([Windows.Graphics.Imaging.SoftwareBitmap])
  $found = Wait-For ($engine.RecognizeAsync($bitmap)) ([Windows.Media.Ocr.OcrResult])
  $blocks = @(foreach ($line in $found.Lines) {
    $boxes = @($line.Words | ForEach-Object { $_.BoundingRect })
    if ($boxes.Count -eq 0) { continue }
    $left = ($boxes | ForEach-Object { $_.X } | Measure-Object -Minimum).Minimum
    $top = ($boxes | ForEach-Object { $_.Y } | Measure-Object -Minimum).Minimum
    $right = ($boxes | ForEach-Object { $_.X + $_.Width } | Measure-Object -Maximum).Maximum
    $bottom = ($boxes | ForEach-Object { $_.Y + $_.Height } | Measure-Object -Maximum).Maximum
    $words = @($line.Words | ForEach-Object {
      [ordered]@{ text = $_.Text; x = [int]$_.BoundingRect.X; w = [int]$_.BoundingRect.Width }
    })
    [ordered]@{
      text = $line.Text; x = [int]$left; y = [int]$top; w = [int]($right - $left); h = [int]($bottom - $top)
      words = $words
    }
  })
  $answer = [ordered]@{ ok = $true; lang = $engine.RecognizerLanguage.LanguageTag; blocks = $blocks }
} catch {
  $cause = $_.Exception
  while ($cause.InnerException) { $cause = $cause.InnerException }
  $answer = [ordered]@{ ok = $false; error = $cause.Message }
}
ConvertTo-Json $answer -Compress -Depth 5
exit 0
`

export const PROBE_SCRIPT = `${UTF8}
try {
  ${LOAD_OCR}
  $ok = $null -ne [Windows.Media.Ocr.OcrEngine]::TryCreateFromUserProfileLanguages()
} catch { $ok = $false }
ConvertTo-Json @{ ok = $ok } -Compress
exit 0
`
