-- The kernel's standard actions, and the menu bar that offers them. Every application takes this as it is.
--
-- An action is grey while its category is off: 1 without a current record, 3 outside a form, 5 without a list of
-- choices, 7 without work to undo, 8 and 9 without anything to copy or to paste. A report or another text that has the
-- focus in front of the record turns off 1, 3, and 4, which Save has: it adds new records, too. Actions that the
-- program or the user's rights do not allow leave the menus.
--
-- Keys: a function key is its number times 0x100; Page Up 0x1500, Page Down 0x1600, Home 0x1700, End 0x1800, Insert
-- 0x2100, Delete 0x2200; a letter with Ctrl is its place in the alphabet. Shift adds 0x4000, Ctrl 0x8000. Fields
-- know the keys of the clipboard and Ctrl+Z, which takes back typing, by themselves.

CREATE TEMP TABLE STANDARD_ITEM(FATHER,NAME,ID,CATEGORY,KEY,KEY_NAME,FRENCH,ENGLISH);

-- In the order of the menus. A row without a name is a line; one that is a father is a menu.
INSERT INTO STANDARD_ITEM VALUES
  (NULL,'$BAR_MENU',NULL,0,0,NULL,'',''),

  ('$BAR_MENU','$MENU_RECORD',400,0,0,NULL,'&Fiche','&Record'),
  ('$MENU_RECORD','$FORM_CLEAR',481,4,0x800E,'Ctrl+N','&Nouvelle','&New'),
  ('$MENU_RECORD','$REC_INSERT',401,4,0x0900,'F9','&Ajouter','&Add'),
  ('$MENU_RECORD','$REC_UPDATE',402,4,0x8013,'Ctrl+S','&Enregistrer','&Save'),
  ('$MENU_RECORD','$REC_DELETE',403,1,0x8004,'Ctrl+D','&Supprimer','&Delete'),
  ('$MENU_RECORD','$REC_UNDO',409,7,0x8015,'Ctrl+U','Ann&uler','&Undo'),
  ('$MENU_RECORD',NULL,NULL,0,0,NULL,'',''),
  ('$MENU_RECORD','$PRINT',405,1,0x8010,'Ctrl+P','&Imprimer...','&Print...'),
  ('$MENU_RECORD','$PRINT_CUSTOM',406,1,0,NULL,'Impression sur &mesure...','&Custom Print...'),
  ('$MENU_RECORD','$PRINT_SETUP',407,0,0,NULL,'&Configurer l''imprimante...','P&rinter Setup...'),
  ('$MENU_RECORD',NULL,NULL,0,0,NULL,'',''),
  ('$MENU_RECORD','$MENU_UPDATE',410,0,0,NULL,'Modifications en &lot','&Bulk Changes'),
  ('$MENU_UPDATE','$UPDATE_CREATE',411,0,0,NULL,'Créer une &mise à jour...','Create an &Update...'),
  ('$MENU_UPDATE','$DELETE_CREATE',412,0,0,NULL,'Créer une &suppression...','Create a &Deletion...'),
  ('$MENU_UPDATE','$INSERT_CREATE',413,0,0,NULL,'Créer une &insertion...','Create an &Insertion...'),
  ('$MENU_UPDATE','$UPDATE_DELETE',419,0,0,NULL,'&Retirer du menu...','&Remove from the Menu...'),
  ('$MENU_RECORD','$QUIT',424,0,0x8011,'Ctrl+Q','&Quitter','&Quit'),

  ('$BAR_MENU','$MENU_EDIT',450,0,0,NULL,'Éd&ition','&Edit'),
  ('$MENU_EDIT','$CUT',458,8,0,'Ctrl+X','Co&uper','Cu&t'),
  ('$MENU_EDIT','$COPY',457,8,0,'Ctrl+C','&Copier','&Copy'),
  ('$MENU_EDIT','$PASTE',459,9,0,'Ctrl+V','C&oller','&Paste'),
  ('$MENU_EDIT',NULL,NULL,0,0,NULL,'',''),
  ('$MENU_EDIT','$FLD_CHOICE',454,5,0x0400,'F4','C&hoix...','C&hoices...'),
  ('$MENU_EDIT','$FLD_MEMO',455,3,0x0200,'F2','&Mémo...','&Memo...'),
  ('$MENU_EDIT','$FLD_CLEAR',451,3,0,NULL,'&Vider le champ','C&lear Field'),
  ('$MENU_EDIT','$FLD_RESTORE',452,3,0,NULL,'&Rétablir le champ','&Restore Field'),
  ('$MENU_EDIT','$FLD_DEFAULT',453,3,0,NULL,'Réponse par &défaut','Default &Answer'),
  ('$MENU_EDIT',NULL,NULL,0,0,NULL,'',''),
  ('$MENU_EDIT','$LINE_INSERT',472,3,0x0700,'F7','&Insérer une ligne','&Insert Line'),
  ('$MENU_EDIT','$LINE_DELETE',471,3,0x0800,'F8','&Supprimer la ligne','&Delete Line'),

  ('$BAR_MENU','$MENU_SEARCH',500,0,0,NULL,'&Recherche','&Search'),
  ('$MENU_SEARCH','$FIND_DIRECT',503,0,0x0300,'F3','&Chercher','&Find'),
  ('$MENU_SEARCH','$REC_NEW_SEARCH',404,0,0,NULL,'&Oublier les fiches trouvées','Forget the Records F&ound'),
  ('$MENU_SEARCH',NULL,NULL,0,0,NULL,'',''),
  ('$MENU_SEARCH','$FIND_SIMPLE',501,0,0,NULL,'Créer une recherche &simple...','Create a &Simple Search...'),
  ('$MENU_SEARCH','$FIND_COMPLEX',502,0,0,NULL,'Créer une recherche S&QL...','Create an S&QL Search...'),
  ('$MENU_SEARCH','$FIND_DELETE',509,0,0,NULL,'&Retirer une recherche...','&Remove a Search...'),

  ('$BAR_MENU','$MENU_FOUND',550,0,0,NULL,'&Aller','&Go'),
  ('$MENU_FOUND','$FOUND_FIRST',551,1,0xD500,'Ctrl+Shift+PgUp','P&remière','&First'),
  ('$MENU_FOUND','$FOUND_PREVIOUS',555,1,0x9500,'Ctrl+PgUp','&Précédente','&Previous'),
  ('$MENU_FOUND','$FOUND_NEXT',556,1,0x9600,'Ctrl+PgDn','&Suivante','&Next'),
  ('$MENU_FOUND','$FOUND_LAST',552,1,0xD600,'Ctrl+Shift+PgDn','&Dernière','&Last'),
  ('$MENU_FOUND','$FOUND_GO_TO',553,1,0x8007,'Ctrl+G','&Aller à...','&Go to...'),
  ('$MENU_FOUND',NULL,NULL,0,0,NULL,'',''),
  ('$MENU_FOUND','$FOUND_SHOW',656,0,0x800C,'Ctrl+L','&Liste des fiches trouvées','L&ist of Records Found'),

  ('$BAR_MENU','$MENU_QUERY',600,0,0,NULL,'Ra&pports','Repor&ts'),
  ('$MENU_QUERY','$QUERY_CREATE',602,0,0,NULL,'&Créer un rapport...','&Create a Report...'),
  ('$MENU_QUERY','$QUERY_DELETE',609,0,0,NULL,'&Retirer un rapport...','&Remove a Report...'),

  ('$BAR_MENU','$MENU_OPTIONS',650,0,0,NULL,'&Options','&Options'),
  ('$MENU_OPTIONS','$MENU_ANSWERS',670,0,0,NULL,'&Réponses par défaut','&Default Answers'),
  ('$MENU_ANSWERS','$DEFAULT_ANSWERS',652,0,0,NULL,'&Modifier...','&Edit...'),
  ('$MENU_ANSWERS','$CFG_ANS_LOAD',671,0,0,NULL,'&Lire...','&Load...'),
  ('$MENU_ANSWERS','$CFG_ANS_SAVE',672,0,0,NULL,'&Enregistrer...','&Save...'),
  ('$MENU_ANSWERS','$CFG_ANS_DELETE',673,0,0,NULL,'&Supprimer...','&Delete...'),
  ('$MENU_OPTIONS','$MENU_LAYOUT',680,0,0,NULL,'&Présentation','&Layout'),
  ('$MENU_LAYOUT','$CFG_PRG_LOAD',681,0,0,NULL,'&Lire...','&Load...'),
  ('$MENU_LAYOUT','$CFG_PRG_SAVE',682,0,0,NULL,'&Enregistrer...','&Save...'),
  ('$MENU_LAYOUT','$CFG_PRG_DELETE',683,0,0,NULL,'&Supprimer...','&Delete...'),
  ('$MENU_OPTIONS','$MENU_PRINT_DEF',690,0,0,NULL,'Mise &en page','&Print Definition'),
  ('$MENU_PRINT_DEF','$CFG_PRT_LOAD',691,0,0,NULL,'&Lire...','&Load...'),
  ('$MENU_PRINT_DEF','$CFG_PRT_SAVE',692,0,0,NULL,'&Enregistrer...','&Save...'),
  ('$MENU_PRINT_DEF','$CFG_PRT_DELETE',693,0,0,NULL,'&Supprimer...','&Delete...'),
  ('$MENU_OPTIONS','$MENU_MACROS',660,0,0,NULL,'Re&cherches et rapports','&Macro-commands'),
  ('$MENU_MACROS','$CFG_MAC_LOAD',661,0,0,NULL,'&Lire...','&Load...'),
  ('$MENU_MACROS','$CFG_MAC_SAVE',662,0,0,NULL,'&Enregistrer...','&Save...'),

  ('$BAR_MENU','$MENU_PRG_CHAIN',700,0,0,NULL,'Pro&grammes','&Programs'),

  ('$BAR_MENU','$MENU_HELP',350,0,0,NULL,'Ai&de','&Help'),
  ('$MENU_HELP','$HELP_FIELD',353,0,0x0100,'F1','Aide du &champ','Help on the &Field'),
  ('$MENU_HELP','$HELP_PROGRAM',352,0,0x4100,'Shift+F1','Aide du &programme','Help on the &Program'),
  ('$MENU_HELP',NULL,NULL,0,0,NULL,'',''),
  ('$MENU_HELP','$ABOUT',200,0,0,NULL,'À p&ropos...','&About...');

-- The kernel adds macro-commands below the menus 400, 500 and 600, and programs below 700.
INSERT INTO APPACTION(APPSYSTNAME,MODNAME,ACTNAME,ACTID,ACTCAT,ACTSTATE,ACTINACTIVE)
SELECT DISTINCT '$SYSTEM','$ALL',COALESCE(NAME,'$SEPARATOR'),ID,CATEGORY,0,0 FROM STANDARD_ITEM;

CREATE TEMP VIEW STANDARD_TEXT AS
SELECT ROWID AS PLACE,*,1 AS LANGUAGE,FRENCH AS TEXT,
  REPLACE(REPLACE(REPLACE(KEY_NAME,'Shift','Maj'),'PgUp','Pg.préc'),'PgDn','Pg.suiv') AS SHOWN_KEY FROM STANDARD_ITEM
UNION ALL SELECT ROWID,*,2,ENGLISH,KEY_NAME FROM STANDARD_ITEM;

-- Buttons, tool tips and the status bar say the same as the menu, without the mnemonic.
INSERT INTO APPACTIONTXT(APPSYSTNAME,MODNAME,ACTNAME,LANGUE,ACTTIP,ACTSTATUS,ACTBUTTON)
SELECT DISTINCT '$SYSTEM','$ALL',COALESCE(NAME,'$SEPARATOR'),LANGUAGE,PLAIN||COALESCE(' ('||SHOWN_KEY||')',''),
  PLAIN,PLAIN
FROM (SELECT *,REPLACE(TEXT,'&','') AS PLAIN FROM STANDARD_TEXT);

-- Items are named like their actions. Kinds: 1 a menu, 2 a text, 3 a line.
INSERT INTO APPMITEM(APPSYSTNAME,MODNAME,MITEMNAME,MITEMKIND,MITEMFLAGS,MITEMFATHER,ACTNAME,MITEMPOS,MITEMKEY,
  MITEMINACTIVE)
SELECT '$SYSTEM','$ALL',COALESCE(NAME,'$LINE_'||ROWID),
  CASE WHEN NAME IS NULL THEN 3 WHEN NAME LIKE '%MENU%' THEN 1 ELSE 2 END,
  0,FATHER,COALESCE(NAME,'$SEPARATOR'),10*ROWID,KEY,0
FROM STANDARD_ITEM;

INSERT INTO APPMITEMTXT(APPSYSTNAME,MODNAME,MITEMNAME,LANGUE,MITEMTEXT)
SELECT '$SYSTEM','$ALL',COALESCE(NAME,'$LINE_'||PLACE),LANGUAGE,TEXT||COALESCE('\a'||SHOWN_KEY,'')
FROM STANDARD_TEXT;

DROP VIEW STANDARD_TEXT;
DROP TABLE STANDARD_ITEM;
