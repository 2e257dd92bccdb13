@echo off
rem Starts Riziro, in whichever of its versions was chosen last. Any of them has what the starter runs with.
for /d %%v in ("%~dp0versions\*") do if exist "%%v\bin\node.exe" (
  "%%v\bin\node.exe" "%~dp0starter.mjs" %*
  exit /b
)
