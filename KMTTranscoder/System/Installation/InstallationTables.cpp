#include "KMTTranscoder/System/Installation/InstallationTables.h"

const char ProductTable[] = "\xEF\xBB\xBF"
                            R"(<?xml version="1.0" encoding="UTF-8"?>
<KAVO>
  <GENERATION id="2021" name="Kavo 2021">
    <PRODUCT-LINE id="700" name="Suite">
      <FOLDERS ALLUSERS="Kavo/Suite" CURRENTUSER="Kavo/Suite" SHARED-FOR-ALL="Kavo/Shared"
               SHARED-FOR-GENERATION="Kavo/2021"/>
      <REGISTRY-SHARED-FOR-ALL HKLM="SOFTWARE\Kavo\Shared" HKCU="Software\Kavo\Shared"/>
      <REGISTRY-SHARED-FOR-LINES HKLM="SOFTWARE\Kavo\2021\Shared" HKCU="Software\Kavo\2021\Shared"/>
      <REGISTRY-SHARED-FOR-APPLICATIONS HKLM="SOFTWARE\Kavo\2021\Suite\Shared" HKCU="Software\Kavo\2021\Suite\Shared"/>
      <REGISTRY-INSTALLATION HKLM="SOFTWARE\Kavo\2021\Suite\Installation"
                             HKCU="Software\Kavo\2021\Suite\Installation"/>
      <REGISTRY-APPLICATIONS HKLM="SOFTWARE\Kavo\2021\Suite" HKCU="Software\Kavo\2021\Suite"/>
      <APPLICATION id="1" name="Kavo.Converter" subkey="Converter" folder="Converter"/>
      <APPLICATION id="2" name="Kavo.Launcher" subkey="" folder="Launcher"/>
    </PRODUCT-LINE>
    <PRODUCT-LINE id="708" name="Tools">
      <FOLDERS ALLUSERS="Kavo/Tools" CURRENTUSER="Kavo/Tools" SHARED-FOR-ALL="Kavo/Shared"
               SHARED-FOR-GENERATION="Kavo/2021"/>
      <REGISTRY-SHARED-FOR-ALL HKLM="SOFTWARE\Kavo\Shared" HKCU="Software\Kavo\Shared"/>
      <REGISTRY-SHARED-FOR-LINES HKLM="SOFTWARE\Kavo\2021\Shared" HKCU="Software\Kavo\2021\Shared"/>
      <REGISTRY-SHARED-FOR-APPLICATIONS HKLM="SOFTWARE\Kavo\2021\Tools\Shared" HKCU="Software\Kavo\2021\Tools\Shared"/>
      <REGISTRY-INSTALLATION HKLM="SOFTWARE\Kavo\2021\Tools\Installation"
                             HKCU="Software\Kavo\2021\Tools\Installation"/>
      <REGISTRY-APPLICATIONS HKLM="SOFTWARE\Kavo\2021\Tools" HKCU="Software\Kavo\2021\Tools"/>
      <APPLICATION id="1" name="Kavo.Inspector" subkey="Inspector" folder="Inspector"/>
    </PRODUCT-LINE>
  </GENERATION>
  <GENERATION id="2022" name="Kavo 2022">
    <PRODUCT-LINE id="800" name="Studio">
      <FOLDERS ALLUSERS="Kavo/Studio" CURRENTUSER="Kavo/Studio" SHARED-FOR-ALL="Kavo/Shared"
               SHARED-FOR-GENERATION="Kavo/2022"/>
      <REGISTRY-SHARED-FOR-ALL HKLM="SOFTWARE\Kavo\Shared" HKCU="Software\Kavo\Shared"/>
      <REGISTRY-SHARED-FOR-LINES HKLM="SOFTWARE\Kavo\2022\Shared" HKCU="Software\Kavo\2022\Shared"/>
      <REGISTRY-SHARED-FOR-APPLICATIONS HKLM="SOFTWARE\Kavo\2022\Studio\Shared"
                                        HKCU="Software\Kavo\2022\Studio\Shared"/>
      <REGISTRY-INSTALLATION HKLM="SOFTWARE\Kavo\2022\Studio\Installation"
                             HKCU="Software\Kavo\2022\Studio\Installation"/>
      <REGISTRY-APPLICATIONS HKLM="SOFTWARE\Kavo\2022\Studio" HKCU="Software\Kavo\2022\Studio"/>
      <APPLICATION id="1" name="Kavo.Converter" subkey="Converter" folder="Converter"/>
    </PRODUCT-LINE>
  </GENERATION>
</KAVO>
)";

// Modules without a name for Linux are part of the platform layer.
const char ModuleTable[] = "\xEF\xBB\xBF"
                           R"(<?xml version="1.0" encoding="UTF-8"?>
<KAVO>
  <MODULE id="1" win="KMTTranscoder.dll" linux="libKMTTranscoder.so"/>
  <MODULE id="2" win="KaMetaData.dll" linux=""/>
  <MODULE id="3" win="KaSubtitle.dll" linux=""/>
  <MODULE id="4" win="KDColorDMO.dll" linux=""/>
  <MODULE id="5" win="KDDenoiseDMO.dll" linux=""/>
  <MODULE id="6" win="KMDllHost.exe" linux=""/>
</KAVO>
)";
