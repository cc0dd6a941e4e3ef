-- The application: a small shop that sells stationery. This script holds what its programs share. Each of them has a
-- script of its own in programs/, which describes it in the short form of the tables below; finish.sql then spreads
-- these over the repository's own tables, in both languages.

-- Groups of fields. A card's root has the kind 1, a list in a card 2; other groups have none.
CREATE TEMP TABLE GROUP_(PROGRAM,NAME,TABLE_,CARD_KIND,SPICING);

-- Fields of the dictionary, in the order of the Tab key or of the columns. Attributes: 0x1 hidden, 0x2 not
-- selectable, 0x20 key, 0x40 not a column of the group's table, 0x80 with a join, 0x10000 with a join after entry
-- only, 0x100 a join without a row refuses the value, 0x200 default answer by SQL, 0x400 required, 0x8000 choices
-- read by SQL each time, 0x80000 numbered by the database.
CREATE TEMP TABLE FIELD(PROGRAM,GROUP_,NAME,WIDTH,ATTRIBUTES,SQL_NAME);

-- Controls of a record form, in dialog units. LABEL is the room for the field's prompt to the left of X. Kinds: edit,
-- masked, number, date, memo, total; choice (from a list), combo (which takes other texts, too), radio (a button for
-- each choice, in their order), tick (yes or no); a heading shows the text of its name.
CREATE TEMP TABLE CONTROL(PROGRAM,NAME,KIND,LABEL,X,Y,WIDTH,HEIGHT);

-- Named texts. Types: 1 an SQL command, 3 a text, 4 a script. Only texts have a French form.
CREATE TEMP TABLE ATOM(PROGRAM,NAME,TYPE,TEXT,FRENCH);

-- RECORD_ names the group of the record form and the main card, LIST the group of the list below it.
CREATE TEMP TABLE PROGRAM(NAME,PLACE,RECORD_,LIST,FRENCH,ENGLISH,FRENCH_HELP,ENGLISH_HELP);

-- Saved searches (type 1), which go on from the SELECT of the records found, and reports (type 4). A program begins with
-- the search OPENING.
CREATE TEMP TABLE MACRO(PROGRAM,NAME,TYPE,KEY,FRENCH,ENGLISH,SQL,FRENCH_SQL);

INSERT INTO SYSTSYST(APPSYSTNAME,SYSTMODIF) VALUES('SHOP','2024-01-01 00:00:00');
INSERT INTO SYSTSECTION(APPSYSTNAME,SECTFULLPATH,LASTMODIFDATE) VALUES('SHOP','\SHOP','2024-01-01 00:00:00');
-- A module of type 1 is loaded by all programs of its section.
INSERT INTO SYSTMODULE(APPSYSTNAME,SECTFULLPATH,MODNAME,MODTYPE,LASTMODIFDATE)
VALUES('SHOP','\SHOP','COMMON',1,'2024-01-01 00:00:00');

INSERT INTO ATOM(PROGRAM,NAME,TYPE,TEXT,FRENCH) VALUES
  ('COMMON','SHOP_NAME',3,'Quill && Quire, stationers','Papeterie Quill && Quire'),
  ('COMMON','ADDRESS',3,'Address','Adresse'),
  ('COMMON','DUPLICATE',3,'Duplicate','Dupliquer'),
  ('COMMON','NOTES',3,'Notes','Remarques'),
  -- At the start, and after an action (1127).
  ('COMMON','$PROGSTARTING',4,'native START_PROGRAM',NULL),
  ('COMMON','$EVENT1127',4,'native AFTER_ACTION',NULL),
  -- Joined, since a server would read a plain 'now' only once, when it prepares the text.
  ('COMMON','TODAY',1,'SELECT DATE(''now''||'''')',NULL),
  ('COMMON','LIST_CUSTOMERS',1,'SELECT CUSTOMER_ID,NAME INTO $CODE,$DESC FROM CUSTOMERS ORDER BY NAME',NULL),
  ('COMMON','LIST_PRODUCTS',1,'SELECT PRODUCT_ID,NAME INTO $CODE,$DESC FROM PRODUCTS ORDER BY NAME',NULL),
  ('COMMON','LIST_SUPPLIERS',1,'SELECT SUPPLIER_ID,NAME INTO $CODE,$DESC FROM SUPPLIERS ORDER BY NAME',NULL);

-- ---- The columns of the data. Types: 1 text, 3 decimal number, 6 whole number, 9 date.

INSERT INTO SYSTTABLECOL(APPSYSTNAME,TABLENAME,COLPOS,COLNAME,COLTYPE,COLLEN,COLDEC,COLNULL)
WITH COLUMN_(TABLE_,POSITION,NAME,TYPE,LENGTH) AS (VALUES
  ('CUSTOMERS',1,'CUSTOMER_ID',6,0), ('CUSTOMERS',2,'NAME',1,40), ('CUSTOMERS',3,'STREET',1,40),
  ('CUSTOMERS',4,'POSTCODE',1,8), ('CUSTOMERS',5,'CITY',1,30), ('CUSTOMERS',6,'COUNTRY',1,2),
  ('CUSTOMERS',7,'PHONE',1,20), ('CUSTOMERS',8,'EMAIL',1,50), ('CUSTOMERS',9,'SINCE',9,0),
  ('CUSTOMERS',10,'NOTE',1,2000), ('CUSTOMERS',11,'LANGUAGE',1,1), ('CUSTOMERS',12,'NEWSLETTER',6,0),
  ('SUPPLIERS',1,'SUPPLIER_ID',6,0), ('SUPPLIERS',2,'NAME',1,40), ('SUPPLIERS',3,'STREET',1,40),
  ('SUPPLIERS',4,'POSTCODE',1,8), ('SUPPLIERS',5,'CITY',1,30), ('SUPPLIERS',6,'COUNTRY',1,2),
  ('CONTACTS',1,'SUPPLIER_ID',6,0), ('CONTACTS',2,'NAME',1,40), ('CONTACTS',3,'PHONE',1,20),
  ('CONTACTS',4,'EMAIL',1,50),
  ('PRODUCTS',1,'PRODUCT_ID',6,0), ('PRODUCTS',2,'NAME',1,40), ('PRODUCTS',3,'CATEGORY',1,1),
  ('PRODUCTS',4,'SUPPLIER_ID',6,0), ('PRODUCTS',5,'PRICE',3,10), ('PRODUCTS',6,'STOCK',6,0),
  ('PRODUCTS',7,'NOTE',1,2000), ('PRODUCTS',8,'BARCODE',1,13), ('PRODUCTS',9,'UNIT',1,8),
  ('PRODUCTS',10,'TAX',3,4),
  ('ORDERS',1,'ORDER_ID',6,0), ('ORDERS',2,'CUSTOMER_ID',6,0), ('ORDERS',3,'ORDERED',9,0),
  ('ORDERS',4,'STATUS',1,1), ('ORDERS',5,'SHIPPING',1,1), ('ORDERS',6,'TOTAL',3,12), ('ORDERS',7,'NOTE',1,2000),
  ('ORDERS',8,'DELIVERY',9,0),
  ('ORDER_LINES',1,'ORDER_ID',6,0), ('ORDER_LINES',2,'LINE_NO',6,0), ('ORDER_LINES',3,'PRODUCT_ID',6,0),
  ('ORDER_LINES',4,'QUANTITY',6,0), ('ORDER_LINES',5,'PRICE',3,10))
SELECT 'SHOP',TABLE_,POSITION,NAME,TYPE,LENGTH,CASE WHEN NAME='TAX' THEN 1 WHEN TYPE=3 THEN 2 ELSE 0 END,
  IIF(POSITION=1,2,1)
FROM COLUMN_;

-- ---- The dictionary: a field is described once, whichever groups take it. Types: 1 number, 2 decimal number,
-- 4 percentage, 6 date, 9 text, 10 upper-case text, 11 choice, 13 formatted text, 14 yes or no, 20 memo.

INSERT INTO SYSTQUEST(APPSYSTNAME,QUNAME,COLNAME,QUTYPE,ANSMINCHR,ANSMAXCHR,ANSNUMDEC,ANSMINVALUE,ANSMAXVALUE,
  OUTMASK,INPMASK,CDNCMD,LISTSQLNAME,DISPFLG,CTLTYPE)
WITH ENTRY(NAME,COLUMN_,TYPE,SIZE,LEAST,MOST,CHOICES) AS (VALUES
  ('ORDER_ID','ORDER_ID',1,8,1,NULL,NULL), ('CUSTOMER_ID','CUSTOMER_ID',1,8,1,NULL,'LIST_CUSTOMERS'),
  ('PRODUCT_ID','PRODUCT_ID',1,8,1,NULL,'LIST_PRODUCTS'), ('SUPPLIER_ID','SUPPLIER_ID',1,8,1,NULL,'LIST_SUPPLIERS'),
  ('CUSTOMER_NAME','NAME',9,40,NULL,NULL,NULL), ('PRODUCT_NAME','NAME',9,40,NULL,NULL,NULL),
  ('SUPPLIER_NAME','NAME',9,40,NULL,NULL,NULL), ('CONTACT_NAME','NAME',9,40,NULL,NULL,NULL),
  ('STREET','STREET',9,40,NULL,NULL,NULL), ('POSTCODE','POSTCODE',10,8,NULL,NULL,NULL),
  ('CITY','CITY',9,30,NULL,NULL,NULL), ('COUNTRY','COUNTRY',11,16,NULL,NULL,NULL),
  ('PHONE','PHONE',9,20,NULL,NULL,NULL), ('EMAIL','EMAIL',9,50,NULL,NULL,NULL),
  ('SINCE','SINCE',6,10,NULL,NULL,NULL), ('ORDERED','ORDERED',6,10,NULL,NULL,NULL),
  ('STATUS','STATUS',11,12,NULL,NULL,NULL), ('SHIPPING','SHIPPING',11,12,NULL,NULL,NULL),
  ('CATEGORY','CATEGORY',11,12,NULL,NULL,NULL), ('NOTE','NOTE',20,2000,NULL,NULL,'LIST_NOTES'),
  ('LINE_NO','LINE_NO',1,4,1,NULL,NULL), ('QUANTITY','QUANTITY',1,8,1,9999,NULL), ('STOCK','STOCK',1,8,0,NULL,NULL),
  ('PRICE','PRICE',2,12,0,99999,NULL), ('AMOUNT',NULL,2,16,NULL,NULL,NULL), ('TOTAL','TOTAL',2,16,NULL,NULL,NULL),
  ('LANGUAGE','LANGUAGE',11,1,NULL,NULL,NULL), ('NEWSLETTER','NEWSLETTER',14,1,NULL,NULL,NULL),
  ('DELIVERY','DELIVERY',6,10,NULL,NULL,NULL), ('BARCODE','BARCODE',13,15,NULL,NULL,NULL),
  ('UNIT','UNIT',9,8,NULL,NULL,NULL), ('TAX','TAX',4,6,0,99,NULL))
SELECT 'SHOP',NAME,COLUMN_,TYPE,IIF(TYPE=13,13,0),SIZE,CASE TYPE WHEN 2 THEN 2 WHEN 4 THEN 1 ELSE 0 END,LEAST,MOST,
  CASE WHEN NAME='PRICE' THEN '########,.##' WHEN TYPE=2 THEN '###########,.##' WHEN TYPE=4 THEN '##.#%' END,
  IIF(TYPE=13,'#_ ######_ ######',NULL),
  -- The digits of a barcode, every second one three times, make a multiple of ten.
  IIF(TYPE=13,'@(1)(4)+(6)+(8)+(11)+(13)+(15)+(3)(5)+(7)+(10)+(12)+(14)+{3}*+{10}%{0}#',NULL),CHOICES,0,0
FROM ENTRY;

-- Prompts, which serve as titles in lists and reports, too. Choices are written value=code.
INSERT INTO SYSTQUESTTXT(APPSYSTNAME,QUNAME,LANGUE,QUDESC,COLDESC1,ANSCHOICE)
WITH TEXT(NAME,FRENCH,ENGLISH) AS (VALUES
  ('ORDER_ID','Commande','Order'), ('CUSTOMER_ID','Client','Customer'), ('PRODUCT_ID','Produit','Product'),
  ('SUPPLIER_ID','Fournisseur','Supplier'), ('CUSTOMER_NAME','Nom','Name'),
  ('PRODUCT_NAME','Désignation','Description'), ('SUPPLIER_NAME','Société','Company'),
  ('CONTACT_NAME','Contact','Contact'), ('STREET','Rue','Street'), ('POSTCODE','Code postal','Postcode'),
  ('CITY','Ville','City'), ('COUNTRY','Pays','Country'), ('PHONE','Téléphone','Phone'),
  ('EMAIL','Courriel','E-mail'), ('SINCE','Depuis le','Since'), ('ORDERED','Date','Date'),
  ('STATUS','État','Status'), ('SHIPPING','Envoi','Shipping'), ('CATEGORY','Rayon','Category'),
  ('NOTE','Remarques','Notes'), ('LINE_NO','Ligne','Line'), ('QUANTITY','Quantité','Quantity'),
  ('STOCK','En stock','In stock'), ('PRICE','Prix','Price'), ('AMOUNT','Montant','Amount'),
  ('TOTAL','Total','Total'), ('LANGUAGE','Langue','Language'), ('NEWSLETTER','Lettre','Newsletter'),
  ('DELIVERY','Livrer le','Deliver on'), ('BARCODE','Code-barres','Barcode'), ('UNIT','Unité','Unit'),
  ('TAX','TVA','Tax')),
CHOICES(NAME,FRENCH_LIST,ENGLISH_LIST) AS (VALUES
  ('STATUS','N=NOUVELLE,P=EN COURS,S=EXPÉDIÉE','N=NEW,P=PACKING,S=SENT'),
  ('SHIPPING','P=POSTE,E=EXPRESS,C=RETRAIT','P=POST,E=EXPRESS,C=COLLECTION'),
  ('CATEGORY','N=CARNETS,W=ÉCRITURE,I=ENCRES,P=PAPIER,D=BUREAU','N=NOTEBOOKS,W=WRITING,I=INKS,P=PAPER,D=DESK'),
  ('COUNTRY','BE=BELGIQUE,CA=CANADA,FR=FRANCE,IT=ITALIE,GB=ROYAUME-UNI,CH=SUISSE',
   'BE=BELGIUM,CA=CANADA,FR=FRANCE,IT=ITALY,CH=SWITZERLAND,GB=UNITED KINGDOM'),
  ('LANGUAGE','F:Français,E:Anglais','F:French,E:English'),
  ('NEWSLETTER','0=N:Non,1=O:Lettre mensuelle','0=N:No,1=Y:Monthly newsletter'),
  ('UNIT','PC:pièce,BX:boîte,PK:paquet,RL:rouleau,BT:flacon','PC:piece,BX:box,PK:pack,RL:roll,BT:bottle'))
SELECT 'SHOP',NAME,1,FRENCH,FRENCH,FRENCH_LIST FROM TEXT LEFT JOIN CHOICES USING(NAME)
UNION ALL SELECT 'SHOP',NAME,2,ENGLISH,ENGLISH,ENGLISH_LIST FROM TEXT LEFT JOIN CHOICES USING(NAME);

-- ---- Help on the fields

INSERT INTO APPHELP(APPSYSTNAME,QUNAME,LANGUE,HELPTXT)
WITH HELP(NAMES,FRENCH,ENGLISH) AS (VALUES
  ('ORDER_ID','Laissez vide pour une nouvelle commande. Tapez un numéro puis F3 pour en retrouver une.',
   'Leave it empty for a new order. Type a number and press F3 to find one.'),
  ('CUSTOMER_ID PRODUCT_ID SUPPLIER_ID',
   'F4 ouvre la liste, F3 cherche par ce numéro. Une nouvelle fiche reçoit son numéro quand on l''ajoute.',
   'F4 opens the list, F3 searches by this number. A new record gets its number when it is added.'),
  ('CUSTOMER_NAME PRODUCT_NAME SUPPLIER_NAME CONTACT_NAME STREET POSTCODE CITY PHONE EMAIL',
   'F3 cherche ce que vous avez tapé ; % y remplace n''importe quel texte, comme dans %bleu%.',
   'F3 searches for what you have typed; % stands for any text, as in %blue%.'),
  ('STATUS SHIPPING CATEGORY COUNTRY','Choisissez avec les flèches, ou tapez la première lettre.',
   'Choose with the arrow keys, or type the first letter.'),
  ('ORDERED SINCE','Une date du calendrier ; aujourd''hui est proposé.','A date of the calendar; today is proposed.'),
  ('QUANTITY','De 1 à 9999.','From 1 to 9999.'),
  ('DELIVERY','Le jour où le client attend sa commande ; 5/6/25 suffit.',
   'The day on which the customer expects the order; 5/6/25 is enough.'),
  ('BARCODE','Les treize chiffres sous les barres. Le dernier contrôle les autres.',
   'The thirteen digits below the bars. The last one checks the others.'),
  ('UNIT','Choisissez avec les flèches, ou tapez une autre unité.','Choose with the arrow keys, or type another unit.'),
  ('TAX','En pour cent, comme 5,5.','In per cent, such as 5.5.'),
  ('LANGUAGE','La langue dans laquelle le client reçoit son courrier.','The language of our letters to the customer.'),
  ('NEWSLETTER','Envoyée par courriel le premier du mois.','Sent by e-mail on the first of the month.'),
  ('STOCK','Le nombre de pièces en rayon.','The number of pieces on the shelves.'),
  ('PRICE','Le prix d''une pièce. Une commande garde le prix de son jour.',
   'The price of one piece. An order keeps the price of its day.'),
  ('NOTE','Un texte libre. F2 l''ouvre dans une fenêtre ; F4 montre les remarques d''autres commandes.',
   'Any text. F2 opens it in a window of its own; F4 shows the notes of other orders.'))
SELECT 'SHOP',QUNAME,LANGUE,IIF(LANGUE=1,FRENCH,ENGLISH)
FROM HELP JOIN SYSTQUESTTXT ON INSTR(' '||NAMES||' ',' '||QUNAME||' ');
