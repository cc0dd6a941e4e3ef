-- The kernel's standard actions and the menu bar that offers them. Actions without a number get one of their own:
-- they only carry the menus.

INSERT INTO APPACTION(APPSYSTNAME,MODNAME,ACTNAME,ACTID,ACTCAT,ACTSTATE,ACTINACTIVE)
WITH ACTION(NAME,ID,CATEGORY) AS (VALUES
  ('$BAR_MENU',NULL,0), ('$SEPARATOR',NULL,0),
  ('$MENU_RECORD',NULL,0), ('$MENU_EDIT',450,0), ('$MENU_FOUND',550,0), ('$MENU_OPTIONS',650,0),
  ('$MENU_UPDATE',400,0), ('$MENU_SEARCH',500,0), ('$MENU_QUERY',600,0), ('$MENU_PRG_CHAIN',700,0),
  ('$MENU_HELP',350,0),
  ('$HELP_SYSTEM',351,0), ('$HELP_PROGRAM',352,0), ('$HELP_FIELD',353,0), ('$ABOUT',200,0),
  ('$REC_INSERT',401,0), ('$REC_UPDATE',402,1), ('$REC_DELETE',403,1), ('$REC_NEW_SEARCH',404,0),
  ('$REC_UNDO',409,7), ('$PRINT',405,1), ('$PRINT_CUSTOM',406,1), ('$PRINT_SETUP',407,0), ('$QUIT',424,0),
  ('$FLD_CLEAR',451,3), ('$FLD_RESTORE',452,3), ('$FLD_DEFAULT',453,3), ('$FLD_CHOICE',454,5),
  ('$FLD_MEMO',455,6), ('$COPY',457,8), ('$CUT',458,8), ('$PASTE',459,9), ('$FORM_CLEAR',481,0),
  ('$LINE_DELETE',471,3), ('$LINE_INSERT',472,3),
  ('$FIND_SIMPLE',501,0), ('$FIND_COMPLEX',502,0), ('$FIND_DIRECT',503,0), ('$FIND_DELETE',509,0),
  ('$FOUND_FIRST',551,1), ('$FOUND_LAST',552,1), ('$FOUND_GO_TO',553,1), ('$FOUND_PREVIOUS',555,1),
  ('$FOUND_NEXT',556,1), ('$FOUND_SHOW',656,0),
  ('$QUERY_CREATE',602,0), ('$QUERY_DELETE',609,0),
  ('$UPDATE_CREATE',411,0), ('$DELETION_CREATE',412,0), ('$INSERT_CREATE',413,0),
  ('$UPDATE_DELETE',419,0), ('$CFG_PRG_LOAD',681,0), ('$CFG_PRG_DELETE',683,0),
  ('$CFG_ANS_LOAD',671,0), ('$CFG_ANS_SAVE',672,0), ('$CFG_ANS_DELETE',673,0),
  ('$CFG_REP_LOAD',691,0), ('$CFG_REP_SAVE',692,0), ('$CFG_REP_DELETE',693,0),
  ('$CFG_MACRO_LOAD',661,0), ('$CFG_MACRO_SAVE',662,0),
  ('$DEFAULT_ANSWERS',652,0), ('$CFG_PRG_SAVE',682,0))
SELECT '$SYSTEM','$ALL',NAME,ID,CATEGORY,0,0 FROM ACTION;

-- Tool tip and text of the menu item; the latter serves the status bar and buttons, too.
INSERT INTO APPACTIONTXT(APPSYSTNAME,MODNAME,ACTNAME,LANGUE,ACTTIP,ACTSTATUS,ACTBUTTON)
WITH TEXT(NAME,FRENCH,ENGLISH) AS (VALUES
  ('$BAR_MENU','',''), ('$SEPARATOR','',''),
  ('$MENU_RECORD','Fiche','Record'), ('$MENU_EDIT','Édition','Edit'), ('$MENU_FOUND','Sélection','Selection'),
  ('$MENU_OPTIONS','Options','Options'), ('$MENU_UPDATE','Mises à jour','Updates'),
  ('$MENU_SEARCH','Recherche','Search'), ('$MENU_QUERY','Interrogation','Query'),
  ('$MENU_PRG_CHAIN','Programmes','Programs'), ('$MENU_HELP','Aide','Help'),
  ('$HELP_SYSTEM','Aide du système','System Help'), ('$HELP_PROGRAM','Aide du programme','Program Help'),
  ('$HELP_FIELD','Aide du champ','Field Help'), ('$ABOUT','À propos','About'),
  ('$REC_INSERT','Insérer','Insert'), ('$REC_UPDATE','Modifier','Update'), ('$REC_DELETE','Supprimer','Delete'),
  ('$REC_NEW_SEARCH','Nouvelle recherche','New Search'), ('$REC_UNDO','Annuler la dernière opération','Undo'),
  ('$PRINT','Imprimer','Print'), ('$PRINT_CUSTOM','Impression sur mesure','Custom Print'),
  ('$PRINT_SETUP','Configurer l''imprimante','Printer Setup'), ('$QUIT','Quitter','Quit'),
  ('$FLD_CLEAR','Vider le champ','Clear Field'), ('$FLD_RESTORE','Rétablir le champ','Restore Field'),
  ('$FLD_DEFAULT','Réponse par défaut','Default Answer'), ('$FLD_CHOICE','Choix','Choices'),
  ('$FLD_MEMO','Mémo','Memo'), ('$COPY','Copier','Copy'), ('$CUT','Couper','Cut'), ('$PASTE','Coller','Paste'),
  ('$LINE_DELETE','Supprimer la ligne','Delete Line'), ('$LINE_INSERT','Insérer une ligne','Insert Line'),
  ('$FORM_CLEAR','Nouvelle fiche','New Record'),
  ('$FIND_SIMPLE','Créer une recherche simple','Create a Simple Search'),
  ('$FIND_COMPLEX','Créer une recherche','Create a Search'),
  ('$FIND_DIRECT','Recherche directe','Direct Search'),
  ('$FIND_DELETE','Supprimer une recherche','Delete a Search'),
  ('$FOUND_FIRST','Première fiche','First Record'), ('$FOUND_LAST','Dernière fiche','Last Record'),
  ('$FOUND_GO_TO','Aller à la fiche','Go to Record'), ('$FOUND_PREVIOUS','Fiche précédente','Previous Record'),
  ('$FOUND_NEXT','Fiche suivante','Next Record'),
  ('$FOUND_SHOW','Liste des fiches trouvées','List of Found Records'),
  ('$QUERY_CREATE','Créer une interrogation','Create a Query'),
  ('$QUERY_DELETE','Supprimer une interrogation','Delete a Query'),
  ('$UPDATE_CREATE','Créer une modification','Create an Update'),
  ('$DELETION_CREATE','Créer une suppression','Create a Deletion'),
  ('$INSERT_CREATE','Créer une insertion','Create an Insertion'),
  ('$UPDATE_DELETE','Supprimer une mise à jour','Delete an Update'),
  ('$CFG_PRG_LOAD','Lire la présentation','Load Layout'),
  ('$CFG_PRG_DELETE','Supprimer la présentation','Delete Layout'),
  ('$CFG_ANS_LOAD','Lire les réponses par défaut','Load Default Answers'),
  ('$CFG_ANS_SAVE','Enregistrer les réponses par défaut','Save Default Answers'),
  ('$CFG_ANS_DELETE','Supprimer les réponses par défaut','Delete Default Answers'),
  ('$CFG_REP_LOAD','Lire le format de rapport','Load Report Format'),
  ('$CFG_REP_SAVE','Enregistrer le format de rapport','Save Report Format'),
  ('$CFG_REP_DELETE','Supprimer le format de rapport','Delete Report Format'),
  ('$CFG_MACRO_LOAD','Lire une macro-commande','Load a Macro-command'),
  ('$CFG_MACRO_SAVE','Enregistrer une macro-commande','Save a Macro-command'),
  ('$DEFAULT_ANSWERS','Réponses par défaut','Default Answers'),
  ('$CFG_PRG_SAVE','Enregistrer la présentation','Save Layout'))
SELECT '$SYSTEM','$ALL',NAME,1,FRENCH,FRENCH,FRENCH FROM TEXT
UNION ALL SELECT '$SYSTEM','$ALL',NAME,2,ENGLISH,ENGLISH,ENGLISH FROM TEXT;

-- Menu items are named like their actions. Kinds: 1 a menu, 2 a text, 3 a line. The kernel adds macro-commands
-- and programs below the menus 400, 500, 600 and 700.
INSERT INTO APPMITEM(APPSYSTNAME,MODNAME,MITEMNAME,MITEMKIND,MITEMFLAGS,MITEMFATHER,ACTNAME,MITEMPOS,MITEMKEY,
  MITEMINACTIVE)
WITH ITEM(FATHER,POSITION,KIND,NAME,ACTION) AS (VALUES
  (NULL,0,1,'$BAR_MENU','$BAR_MENU'),
  ('$BAR_MENU',10,1,'$MENU_RECORD','$MENU_RECORD'), ('$BAR_MENU',20,1,'$MENU_EDIT','$MENU_EDIT'),
  ('$BAR_MENU',30,1,'$MENU_SEARCH','$MENU_SEARCH'), ('$BAR_MENU',40,1,'$MENU_FOUND','$MENU_FOUND'),
  ('$BAR_MENU',50,1,'$MENU_UPDATE','$MENU_UPDATE'), ('$BAR_MENU',60,1,'$MENU_QUERY','$MENU_QUERY'),
  ('$BAR_MENU',70,1,'$MENU_OPTIONS','$MENU_OPTIONS'), ('$BAR_MENU',80,1,'$MENU_PRG_CHAIN','$MENU_PRG_CHAIN'),
  ('$BAR_MENU',90,1,'$MENU_HELP','$MENU_HELP'),
  ('$MENU_RECORD',10,2,'$REC_INSERT','$REC_INSERT'), ('$MENU_RECORD',20,2,'$REC_UPDATE','$REC_UPDATE'),
  ('$MENU_RECORD',30,2,'$REC_DELETE','$REC_DELETE'), ('$MENU_RECORD',40,2,'$REC_UNDO','$REC_UNDO'),
  ('$MENU_RECORD',50,3,'$LINE_1','$SEPARATOR'), ('$MENU_RECORD',60,2,'$REC_NEW_SEARCH','$REC_NEW_SEARCH'),
  ('$MENU_RECORD',70,2,'$FORM_CLEAR','$FORM_CLEAR'), ('$MENU_RECORD',80,3,'$LINE_2','$SEPARATOR'),
  ('$MENU_RECORD',90,2,'$PRINT','$PRINT'), ('$MENU_RECORD',100,2,'$PRINT_CUSTOM','$PRINT_CUSTOM'),
  ('$MENU_RECORD',110,2,'$PRINT_SETUP','$PRINT_SETUP'), ('$MENU_RECORD',120,3,'$LINE_3','$SEPARATOR'),
  ('$MENU_RECORD',130,2,'$QUIT','$QUIT'),
  ('$MENU_EDIT',10,2,'$CUT','$CUT'), ('$MENU_EDIT',20,2,'$COPY','$COPY'), ('$MENU_EDIT',30,2,'$PASTE','$PASTE'),
  ('$MENU_EDIT',40,3,'$LINE_4','$SEPARATOR'), ('$MENU_EDIT',50,2,'$FLD_CLEAR','$FLD_CLEAR'),
  ('$MENU_EDIT',60,2,'$FLD_RESTORE','$FLD_RESTORE'), ('$MENU_EDIT',70,2,'$FLD_DEFAULT','$FLD_DEFAULT'),
  ('$MENU_EDIT',80,2,'$FLD_CHOICE','$FLD_CHOICE'), ('$MENU_EDIT',90,2,'$FLD_MEMO','$FLD_MEMO'),
  ('$MENU_EDIT',100,2,'$LINE_INSERT','$LINE_INSERT'), ('$MENU_EDIT',110,2,'$LINE_DELETE','$LINE_DELETE'),
  ('$MENU_SEARCH',10,2,'$FIND_DIRECT','$FIND_DIRECT'), ('$MENU_SEARCH',20,2,'$FIND_SIMPLE','$FIND_SIMPLE'),
  ('$MENU_SEARCH',30,2,'$FIND_COMPLEX','$FIND_COMPLEX'), ('$MENU_SEARCH',40,2,'$FIND_DELETE','$FIND_DELETE'),
  ('$MENU_FOUND',10,2,'$FOUND_FIRST','$FOUND_FIRST'), ('$MENU_FOUND',20,2,'$FOUND_PREVIOUS','$FOUND_PREVIOUS'),
  ('$MENU_FOUND',30,2,'$FOUND_NEXT','$FOUND_NEXT'), ('$MENU_FOUND',40,2,'$FOUND_LAST','$FOUND_LAST'),
  ('$MENU_FOUND',50,2,'$FOUND_GO_TO','$FOUND_GO_TO'), ('$MENU_FOUND',60,2,'$FOUND_SHOW','$FOUND_SHOW'),
  ('$MENU_QUERY',10,2,'$QUERY_CREATE','$QUERY_CREATE'), ('$MENU_QUERY',20,2,'$QUERY_DELETE','$QUERY_DELETE'),
  ('$MENU_OPTIONS',10,2,'$DEFAULT_ANSWERS','$DEFAULT_ANSWERS'),
  ('$MENU_OPTIONS',20,2,'$CFG_PRG_SAVE','$CFG_PRG_SAVE'),
  ('$MENU_UPDATE',10,2,'$UPDATE_CREATE','$UPDATE_CREATE'),
  ('$MENU_UPDATE',20,2,'$DELETION_CREATE','$DELETION_CREATE'),
  ('$MENU_UPDATE',30,2,'$INSERT_CREATE','$INSERT_CREATE'),
  ('$MENU_UPDATE',40,2,'$UPDATE_DELETE','$UPDATE_DELETE'),
  ('$MENU_OPTIONS',15,2,'$CFG_PRG_LOAD','$CFG_PRG_LOAD'),
  ('$MENU_OPTIONS',25,2,'$CFG_PRG_DELETE','$CFG_PRG_DELETE'),
  ('$MENU_OPTIONS',30,2,'$CFG_ANS_LOAD','$CFG_ANS_LOAD'),
  ('$MENU_OPTIONS',40,2,'$CFG_ANS_SAVE','$CFG_ANS_SAVE'),
  ('$MENU_OPTIONS',50,2,'$CFG_ANS_DELETE','$CFG_ANS_DELETE'),
  ('$MENU_OPTIONS',60,2,'$CFG_REP_LOAD','$CFG_REP_LOAD'),
  ('$MENU_OPTIONS',70,2,'$CFG_REP_SAVE','$CFG_REP_SAVE'),
  ('$MENU_OPTIONS',80,2,'$CFG_REP_DELETE','$CFG_REP_DELETE'),
  ('$MENU_OPTIONS',90,2,'$CFG_MACRO_LOAD','$CFG_MACRO_LOAD'),
  ('$MENU_OPTIONS',100,2,'$CFG_MACRO_SAVE','$CFG_MACRO_SAVE'),
  ('$MENU_HELP',10,2,'$HELP_FIELD','$HELP_FIELD'), ('$MENU_HELP',20,2,'$HELP_PROGRAM','$HELP_PROGRAM'),
  ('$MENU_HELP',30,2,'$HELP_SYSTEM','$HELP_SYSTEM'), ('$MENU_HELP',40,2,'$ABOUT','$ABOUT'))
SELECT '$SYSTEM','$ALL',NAME,KIND,0,FATHER,ACTION,POSITION,0,0 FROM ITEM;

INSERT INTO APPMITEMTXT(APPSYSTNAME,MODNAME,MITEMNAME,LANGUE,MITEMTEXT)
SELECT I.APPSYSTNAME,I.MODNAME,MITEMNAME,LANGUE,ACTBUTTON FROM APPMITEM I
JOIN APPACTIONTXT A ON A.APPSYSTNAME=I.APPSYSTNAME AND A.MODNAME=I.MODNAME AND A.ACTNAME=I.ACTNAME;

-- Programs that the user can go to from every other one.
INSERT INTO SYSTMENULIST(APPSYSTNAME,APPSUBSYSTNAME,APPOWNSYSTNAME,MENUPOS,MENUPROG,ACCESSCAT,
  TALVIKPRGID) VALUES
  ('$SYSTEM','MENU','SHOP',10,'SHOP,ORDERS',1,'ORDERS'),
  ('$SYSTEM','MENU','SHOP',20,'SHOP,CUSTOMERS',1,'CUSTOMERS'),
  ('$SYSTEM','MENU','SHOP',30,'SHOP,PRODUCTS',1,'PRODUCTS');
INSERT INTO SYSTMENULISTTXT(APPSYSTNAME,APPSUBSYSTNAME,APPOWNSYSTNAME,MENUPOS,LANGUE,MENUDESC) VALUES
  ('$SYSTEM','MENU','SHOP',10,1,'&Commandes'), ('$SYSTEM','MENU','SHOP',10,2,'&Orders'),
  ('$SYSTEM','MENU','SHOP',20,1,'C&lients'), ('$SYSTEM','MENU','SHOP',20,2,'&Customers'),
  ('$SYSTEM','MENU','SHOP',30,1,'&Produits'), ('$SYSTEM','MENU','SHOP',30,2,'&Products');
