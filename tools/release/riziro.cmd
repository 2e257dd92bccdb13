@echo off
rem Starts Riziro, in whichever of its versions was chosen last. With arguments it answers here, so this window stays.
if "%~1"=="" (
  start "" "%~dp0bin\riziro.exe" "%~dp0starter.mjs"
  exit /b
)
for /d %%v in ("%~dp0versions\*") do if exist "%%v\bin\node.exe" (
  "%%v\bin\node.exe" "%~dp0starter.mjs" %*
  exit /b
)
