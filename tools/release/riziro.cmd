@echo off
rem Starts Riziro, in whichever of its versions was chosen last. With arguments it answers here, so this window stays. It
rem also does where a virus scanner has taken away the program that needs none.
if "%~1"=="" if exist "%~dp0bin\riziro.exe" (
  start "" "%~dp0bin\riziro.exe" "%~dp0starter.mjs"
  exit /b
)
for /d %%v in ("%~dp0versions\*") do if exist "%%v\bin\node.exe" (
  "%%v\bin\node.exe" "%~dp0starter.mjs" %*
  exit /b
)
